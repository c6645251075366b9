// Everything that can be called in 快手's pages, by these names.
export * from '../../engine/in-page/main.ts'
export { accountProbe, loginPage } from './account.ts'
export { totals } from './totals.ts'
