// Everything that can be called in 小红书's pages, by these names.
export * from '../../engine/in-page/main.ts'
export { accountProbe } from './account.ts'
export { manualPublicationObserver } from './manual-publication.ts'
export { enterScanMode } from './scan-mode.ts'
export { totals } from './totals.ts'
