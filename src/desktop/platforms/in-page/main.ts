// Everything that can be called in a platform's page, by these names.
export { bilibiliAccountProbe, bilibiliLoginPage } from './bilibili-account.ts'
export { creatorAccountProbe } from './creator-account.ts'
export * from './douyin.ts'
export { fileInput } from './file-input.ts'
export { kuaishouAccountProbe, kuaishouPage } from './kuaishou-account.ts'
export { fillLogin } from './saved-login.ts'
export { enterScanMode } from './scan-mode.ts'
export { totals } from './totals.ts'
