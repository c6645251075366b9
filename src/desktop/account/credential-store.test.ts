/*
 * Runs the credential stores against real files in temporary folders. Reopening a store on the
 * same folder stands for a new start of the application, so what passes between the two is only
 * what lies on disk. The key-file tests damage or remove the key, check the code of the refusal,
 * then renew and encrypt again. The Windows tests replace the system's protection with a callback
 * and so run on any platform.
 */
import assert from 'node:assert/strict'
import {
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { createCredentialStorage, MAGIC } from './credential-store.ts'
import { INITIALIZED_FILE, KEY_DIRECTORY, KEY_FILE } from './key-file.ts'
import { NotAsked, windowsStorage } from './windows-storage.ts'

/**
 * The platform is fixed so that the key-file store is chosen on any host. Each call of open builds
 * a new store, which has no memory of a key lost earlier.
 */
function profile(t: test.TestContext) {
  const directory = mkdtempSync(join(tmpdir(), 'credentials-'))
  t.after(() => rmSync(directory, { recursive: true, force: true }))
  const folder = join(directory, KEY_DIRECTORY)
  const open = () => createCredentialStorage({ platform: 'darwin', directory })
  return { directory, open, folder, key: join(folder, KEY_FILE), marker: join(directory, INITIALIZED_FILE) }
}

const skip = process.platform === 'win32' && 'Windows keeps no key file'
/**
 * The mask drops the file-type bits, leaving the permissions to compare.
 */
const mode = (path: string) => statSync(path).mode & 0o7777

test('the first secret makes a private key; every later start reads what it encrypted', { skip }, t => {
  const { open, folder, key, marker } = profile(t)
  const storage = open()
  assert.equal(storage.isEncryptionAvailable(), true)
  const [one, two] = [storage.encryptString('密码 🔑'), storage.encryptString('密码 🔑')]
  assert.deepEqual([mode(folder), mode(key), mode(marker)], [0o700, 0o600, 0o600])
  assert.equal(readFileSync(key).length, 32)
  // Header 18, nonce 12 and tag 16 make 46 bytes; the text adds 3 + 3 + 1 + 4 = 11 in UTF-8, so 57
  // in all.
  assert.equal(one.length, 46 + Buffer.byteLength('密码 🔑'))
  // A random nonce for each call makes equal texts differ once encrypted.
  assert.notDeepEqual(one, two)
  const later = open()
  assert.deepEqual([later.decryptString(one), later.decryptString(two)], ['密码 🔑', '密码 🔑'])
})

test('bytes that were changed, cut or written by something else are refused by name', { skip }, t => {
  const storage = profile(t).open()
  const bytes = storage.encryptString('secret')
  const flipped = (at: number) => {
    // The copy matters: flipping a bit in place would spoil the bytes for the cases that follow.
    const copy = Buffer.from(bytes)
    copy[at]! ^= 1
    return copy
  }
  // The cases follow the order of the checks. MAGIC alone is 17 bytes, one short of the header; 45
  // bytes end one before the tag does. Offset 20 lies in the nonce, 35 in the tag and 46 is the
  // first byte of the text, so those pass the format checks and fail only in the cipher.
  const cases: [Buffer, string][] = [
    [Buffer.from('v10 something else entirely'), 'LEGACY_CREDENTIAL'],
    [MAGIC, 'CREDENTIAL_CIPHERTEXT_INVALID'],
    [Buffer.concat([MAGIC, Buffer.from([2])]), 'CREDENTIAL_VERSION_UNSUPPORTED'],
    [bytes.subarray(0, 45), 'CREDENTIAL_CIPHERTEXT_INVALID'],
    ...[20, 35, 46].map((at): [Buffer, string] => [flipped(at), 'CREDENTIAL_DECRYPT_FAILED']),
  ]
  for (const [damaged, code] of cases) assert.throws(() => storage.decryptString(damaged), { code })
})

test('a key file that others could have read or replaced is not used', { skip }, t => {
  // The changed marker keeps its length of 27 bytes, so its content is what gets refused, not its
  // size.
  const breaks: [string, (files: ReturnType<typeof profile>) => void, string][] = [
    ['readable by others', ({ key }) => chmodSync(key, 0o644), 'CREDENTIAL_STORAGE_UNSAFE'],
    ['one byte short', ({ key }) => writeFileSync(key, Buffer.alloc(31)), 'CREDENTIAL_KEY_INVALID'],
    ['one byte long', ({ key }) => writeFileSync(key, Buffer.alloc(33)), 'CREDENTIAL_KEY_INVALID'],
    ['a second name', ({ key, directory }) => linkSync(key, join(directory, 'copy')), 'CREDENTIAL_STORAGE_UNSAFE'],
    [
      'a link',
      ({ key, directory }) => {
        // The key itself stays intact behind the link; the refusal comes from lstat, which sees a
        // link where a plain file is required.
        renameSync(key, join(directory, 'elsewhere'))
        symlinkSync(join(directory, 'elsewhere'), key)
      },
      'CREDENTIAL_STORAGE_UNSAFE',
    ],
    ['a changed marker', ({ marker }) => writeFileSync(marker, 'X'.repeat(27)), 'CREDENTIAL_STORAGE_UNSAFE'],
    ['a folder open to its group', ({ directory }) => chmodSync(directory, 0o770), 'CREDENTIAL_STORAGE_UNSAFE'],
  ]
  for (const [name, damage, code] of breaks) {
    const files = profile(t)
    const bytes = files.open().encryptString('secret')
    damage(files)
    assert.equal(files.open().isEncryptionAvailable(), false, name)
    assert.throws(() => files.open().encryptString('more'), { code }, name)
    assert.throws(() => files.open().decryptString(bytes), { code }, name)

    const signedIn = files.open()
    // Renewing moves the refused key folder and marker aside, so the next encryption makes a new
    // key. For the folder open to its group, restoring 0o700 is enough and the old key stays in
    // use.
    signedIn.renew!()
    assert.equal(files.open().decryptString(signedIn.encryptString('anew')), 'anew', name)
  }
})

test('a lost key is not replaced without a word', { skip }, t => {
  const lost = profile(t)
  const storage = lost.open()
  const bytes = storage.encryptString('secret')
  rmSync(lost.folder, { recursive: true })
  assert.equal(storage.isEncryptionAvailable(), false)
  assert.throws(() => storage.encryptString('new'), { code: 'CREDENTIAL_KEY_MISSING' })
  rmSync(lost.marker) // even without the marker, this process has seen that the key was there
  // This has to come before the encryption below: only a failed decryption makes the store
  // remember the loss. With folder and marker both gone, encrypting first would quietly make a new
  // key.
  assert.throws(() => storage.decryptString(bytes), { code: 'CREDENTIAL_KEY_MISSING' })
  assert.throws(() => storage.encryptString('new'), { code: 'CREDENTIAL_KEY_MISSING' })

  const emptied = profile(t)
  // The folder has the right mode, so what is refused is the missing key inside it. Only a call
  // that made the folder itself may put a key there.
  mkdirSync(emptied.folder, { mode: 0o700 })
  assert.throws(() => emptied.open().encryptString('new'), { code: 'CREDENTIAL_KEY_MISSING' })

  storage.renew!()
  assert.equal(lost.open().decryptString(storage.encryptString('new')), 'new', 'but the user may sign in again')
})

test('signing in leaves a key that can be used as it is', { skip }, t => {
  const { open, directory } = profile(t)
  const bytes = open().encryptString('secret')
  chmodSync(directory, 0o755)
  // Renewing reads the key first and sets it aside only if that fails, so older secrets stay
  // readable.
  open().renew!()
  assert.equal(open().decryptString(bytes), 'secret')
})

test('on Windows the key is kept only as the system protects it, and the system is asked once', t => {
  const { directory } = profile(t)
  const asked: string[] = []
  const open = () =>
    windowsStorage(directory, (direction, bytes) => {
      asked.push(direction)
      // XOR with one value undoes itself, so the same line serves both directions.
      return Buffer.from(bytes.map(byte => byte ^ 0x5a))
    })
  const storage = createCredentialStorage({ platform: 'win32', directory, safeStorage: open() })
  // The key-file store would say 'local-file' here.
  assert.equal(storage.kind, undefined)
  const bytes = storage.encryptString('secret')
  assert.equal(storage.decryptString(bytes), 'secret')
  assert.equal(open().decryptString(bytes), 'secret')
  // The first store protects its new key and then decrypts without asking again; the second has to
  // unprotect the stored key once.
  assert.deepEqual(asked, ['Protect', 'Unprotect'])
})

test('a key that Windows refuses gives way to a new one; while Windows cannot be asked, it stays', t => {
  const { directory } = profile(t)
  const key = join(directory, 'credential-key.protected')
  const refuse = (error: Error) =>
    windowsStorage(directory, direction => {
      if (direction === 'Unprotect') throw error
      // The fixed answer lets the last assertion recognise a key file that was written anew.
      return Buffer.from('another')
    })
  writeFileSync(key, 'protected')
  // The kind of error decides: this one leaves the stored key untouched, while the plain Error
  // below lets it be replaced.
  const blocked = refuse(new NotAsked('PowerShell 无法运行'))
  assert.equal(blocked.isEncryptionAvailable(), false)
  assert.equal(blocked.trouble, 'PowerShell 无法运行')
  assert.equal(readFileSync(key, 'utf8'), 'protected')

  const other = refuse(new Error('Key not valid for use in specified state.'))
  assert.equal(other.decryptString(other.encryptString('secret')), 'secret')
  assert.equal(readFileSync(key, 'utf8'), 'another')
})
