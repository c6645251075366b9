// Everything that can be called in 视频号's pages, by these names.
export * from '../../engine/in-page/main.ts'
export { accountProbe } from './account.ts'
export { manualPublicationObserver } from './manual-publication.ts'
export { totals } from './totals.ts'
