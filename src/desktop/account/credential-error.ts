/**
 * Maps each credential failure code to the text a user sees; the code type is derived from these
 * keys, so a new code can't lack a message.
 */
const MESSAGES = {
  LEGACY_CREDENTIAL: '这是旧版系统钥匙串凭据，请通过明确的迁移或重新登录流程处理',
  CREDENTIAL_KEY_MISSING: '本地凭据密钥丢失，请保留数据并联系支持',
  CREDENTIAL_KEY_INVALID: '本地凭据密钥损坏，请保留数据并联系支持',
  CREDENTIAL_STORAGE_UNSAFE: '本地凭据存储的权限或文件类型不安全，请保留数据并联系支持',
  CREDENTIAL_STORAGE_UNAVAILABLE: '本地凭据存储不可用，请保留数据并联系支持',
  CREDENTIAL_CIPHERTEXT_INVALID: '本地凭据格式损坏，请保留数据并联系支持',
  CREDENTIAL_VERSION_UNSUPPORTED: '本地凭据格式版本暂不支持，请保留数据并联系支持',
  CREDENTIAL_DECRYPT_FAILED: '本地凭据校验失败，请保留数据并联系支持',
}

export type CredentialErrorCode = keyof typeof MESSAGES

export class CredentialError extends Error {
  readonly code: CredentialErrorCode

  constructor(code: CredentialErrorCode, cause?: unknown) {
    super(MESSAGES[code], { cause })
    this.code = code
  }

  /** Whatever else went wrong in the file system or the cipher reaches the user as one message. */
  static from(error: unknown): CredentialError {
    // A specific code, such as a failed decryption, survives being caught and passed through here
    // again; any other error is kept as the cause.
    return error instanceof CredentialError ? error : new CredentialError('CREDENTIAL_STORAGE_UNAVAILABLE', error)
  }
}
