/*
 * Stands in for the platform service where there are no platforms. Whatever needs an account
 * throws one and the same message, while plain reads give empty results and starting or stopping
 * does nothing. Owner and session still come from the signed-in account, so records can be told
 * apart by person.
 */
import type { Account } from '../account/account.ts'
import { hash } from '../base/digest.ts'
import type { PlatformService } from './platform-service.ts'

/**
 * Returning `never` lets this one function fill in for methods of any signature. It throws at once
 * instead of returning a rejected promise.
 */
const refuse = (): never => {
  throw new Error('平台账号暂不可用，请更新岚音口播后重试')
}

/** Nobody can be logged in on a platform: works are kept and shown, and nothing is published. */
export function noPlatforms(account: Account): PlatformService {
  return {
    // The NUL keeps server and user id apart: "a" with "bc" and "ab" with "c" would otherwise give
    // the same hash.
    owner: () => (account.token ? hash(`${account.server}\0${account.user?.id}`) : undefined),
    // Token and revision are read now and compared at each later call.
    sameSession() {
      const { token, revision } = account
      return () => account.token === token && account.revision === revision
    },
    account: refuse,
    openWindow: refuse,
    addresses: refuse,
    inspect: refuse,
    remember: refuse,
    loginLost: refuse,
    site: refuse,
    operations: {
      addPlatformAccount: refuse,
      savePlatformAccount: refuse,
      saveGlobalPublishDefaults: refuse,
      syncGlobalPublishDefaults: refuse,
      savePlatformPublishDefaults: refuse,
      checkAllPlatformAccounts: refuse,
      fillPlatformCredentials: refuse,
      checkPlatformAccount: refuse,
      openPlatformBackend: refuse,
      loginPlatform: refuse,
      refreshBilibiliPartitions: refuse,
    },
    // Empty lists instead of a refusal, so that a page can still be drawn.
    snapshot: () => ({ platformAccounts: [], platformLogins: [] }),
    bilibiliLists: () => ({ bilibiliPartitions: [], bilibiliCreationStatements: [] }),
    avatar: () => undefined,
    remove: refuse,
    start() {},
    async stop() {},
  }
}
