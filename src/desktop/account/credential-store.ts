import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { CredentialError } from './credential-error.ts'
import { KeyFile } from './key-file.ts'

// Secrets (the session's token, the passwords of platform accounts) as bytes that may be written to disk, and back.

export interface CredentialStorage {
  isEncryptionAvailable(): boolean
  /** Why it isn't, when the user can do something about that. */
  trouble?: string
  encryptString(text: string): Buffer
  decryptString(bytes: Uint8Array): string
  /** The user signs in anew: a key that can't be used no longer stands in the way. */
  renew?(): void
  /** Set by the key-file store only; `isLegacyCipher` then tells bytes that it did not write. */
  readonly kind?: 'local-file'
  isLegacyCipher?(bytes: Uint8Array): boolean
}

export const MAGIC = Buffer.from('KESTO-CREDENTIAL\0')
const VERSION = 1
const HEADER = Buffer.concat([MAGIC, Buffer.from([VERSION])])
const NONCE = { start: HEADER.length, end: HEADER.length + 12 }
const TAG = { start: NONCE.end, end: NONCE.end + 16 }

/** Windows protects secrets itself; elsewhere a key file of the application's own takes its place. */
export function createCredentialStorage({
  platform,
  directory,
  safeStorage,
}: {
  platform: NodeJS.Platform
  directory: string
  safeStorage?: CredentialStorage
}): CredentialStorage {
  return platform === 'win32' && safeStorage ? safeStorage : localFileStorage(new KeyFile(directory))
}

export function isLegacyCipher(bytes: Uint8Array): boolean {
  if (!(bytes instanceof Uint8Array)) throw new CredentialError('CREDENTIAL_CIPHERTEXT_INVALID')
  return !MAGIC.equals(bytes.subarray(0, MAGIC.length))
}

/** The bytes of a secret: header, nonce, tag, and the text encrypted with AES-256-GCM over all of them. */
export function seal(key: Buffer, text: string): Buffer {
  const nonce = randomBytes(NONCE.end - NONCE.start)
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(HEADER)
  const encrypted = [cipher.update(text, 'utf8'), cipher.final()]
  return Buffer.concat([HEADER, nonce, cipher.getAuthTag(), ...encrypted])
}

export function unseal(key: Buffer, bytes: Uint8Array): string {
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(NONCE.start, NONCE.end), { authTagLength: 16 })
      .setAAD(bytes.subarray(0, HEADER.length))
      .setAuthTag(bytes.subarray(TAG.start, TAG.end))
    return Buffer.concat([decipher.update(bytes.subarray(TAG.end)), decipher.final()]).toString()
  } catch (error) {
    throw new CredentialError('CREDENTIAL_DECRYPT_FAILED', error)
  }
}

function assertReadable(bytes: Uint8Array): void {
  if (isLegacyCipher(bytes)) throw new CredentialError('LEGACY_CREDENTIAL')
  if (bytes.length < HEADER.length) throw new CredentialError('CREDENTIAL_CIPHERTEXT_INVALID')
  if (bytes[MAGIC.length] !== VERSION) throw new CredentialError('CREDENTIAL_VERSION_UNSUPPORTED')
  if (bytes.length < TAG.end) throw new CredentialError('CREDENTIAL_CIPHERTEXT_INVALID')
}

const localFileStorage = (key: KeyFile): CredentialStorage =>
  Object.freeze({
    kind: 'local-file' as const,
    isLegacyCipher,
    isEncryptionAvailable: () => key.available(),
    renew: () => key.renew(),
    encryptString(text: string) {
      if (typeof text !== 'string') throw new TypeError('凭据必须是字符串')
      return key.use('encrypt', bytes => seal(bytes, text))
    },
    decryptString(bytes: Uint8Array) {
      assertReadable(bytes)
      return key.use('decrypt', secret => unseal(secret, bytes))
    },
  })
