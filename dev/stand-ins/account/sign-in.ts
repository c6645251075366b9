import type { Page } from 'playwright-core'
import { DEMO_USER } from './store.ts'

/** Signs in on the application's first screen, as a user does. */
export async function signIn(page: Page, { email, password } = DEMO_USER): Promise<void> {
  await page.fill('#account-username', email)
  await page.fill('#account-password', password)
  await page.getByRole('checkbox').check()
  await page.click('[data-action=account-login]')
}
