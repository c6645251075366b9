// What every platform's page gets besides the platform's own scripts.
export { explain } from './explain.ts'
export { fileInput } from './file-input.ts'
export { fileReceipts } from './receipts.ts'
export { fillLogin } from './saved-login.ts'
export { watchSuccess } from './success-notices.ts'
