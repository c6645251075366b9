// Everything that can be called in a platform's page, by these names.
export * from './douyin.ts'
export { fileInput } from './file-input.ts'
export { enterScanMode } from './scan-mode.ts'
