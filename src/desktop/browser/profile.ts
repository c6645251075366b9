import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// What a browser does for websites and should not do around an application's own page.
const PREFERENCES = {
  download: { prompt_for_download: true }, // the save dialog
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
}

/** Sets up the main window's profile before the browser's first start with it. */
export function prepareProfile(profile: string): void {
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  if (existsSync(file)) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, JSON.stringify(PREFERENCES))
}
