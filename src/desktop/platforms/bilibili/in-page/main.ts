// Everything that can be called in 哔哩哔哩's pages, by these names.
export * from '../../engine/in-page/main.ts'
export { accountProbe, loginPage } from './account.ts'
export { totals } from './totals.ts'
