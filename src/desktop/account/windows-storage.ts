import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { renameSync, replaceFileSync } from '../base/files.ts'
import { POWERSHELL_BLOCKED } from '../base/powershell.ts'
import { type CredentialStorage, seal, unseal } from './credential-store.ts'

/** Windows' own protection of bytes for the user who is logged on. */
export type Protection = (direction: 'Protect' | 'Unprotect', bytes: Buffer) => Buffer

const KEY_FILE = 'credential-key.protected'
const REFUSED = 13 // how the script ends when Windows itself says no

/** Windows couldn't be asked, which says nothing of the key. */
export class NotAsked extends Error {}

/** Secrets under one random key that Windows protects: asking Windows takes half a second, so it is asked once. */
export function windowsStorage(directory: string, protection: Protection = dataProtection): CredentialStorage {
  const file = join(directory, KEY_FILE)
  let key: Buffer | undefined

  function open(): Buffer {
    if (key) return key
    if (existsSync(file)) {
      try {
        return (key = protection('Unprotect', readFileSync(file)))
      } catch (error) {
        if (error instanceof NotAsked) throw error
        // The password was reset, or the folder comes from another computer: what the key protected is asked for anew.
        renameSync(file, `${file}.refused-${Date.now()}`)
      }
    }
    const fresh = randomBytes(32)
    replaceFileSync(file, protection('Protect', fresh))
    return (key = fresh)
  }

  return {
    isEncryptionAvailable() {
      try {
        return open().length === 32
      } catch (error) {
        this.trouble = error instanceof NotAsked ? error.message : undefined
        return false
      }
    },
    encryptString: text => seal(open(), text),
    decryptString: bytes => unseal(open(), bytes),
  }
}

function dataProtection(direction: 'Protect' | 'Unprotect', bytes: Buffer): Buffer {
  const script = [
    'Add-Type -AssemblyName System.Security',
    '$bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd())',
    `try { $result = [Security.Cryptography.ProtectedData]::${direction}($bytes, $null, 'CurrentUser') }
    catch [Security.Cryptography.CryptographicException] { exit ${REFUSED} }`,
    '[Console]::Out.Write([Convert]::ToBase64String($result))',
  ].join('; ')
  const answer = spawnSync('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], {
    input: bytes.toString('base64'),
    encoding: 'utf8',
    windowsHide: true,
  })
  if (answer.status === REFUSED) throw new Error('系统安全存储不可用，请解锁后重试')
  if (answer.status !== 0 || !answer.stdout) throw new NotAsked(POWERSHELL_BLOCKED, { cause: answer.error })
  return Buffer.from(answer.stdout, 'base64')
}
