import { type PlatformId, platformMetadata } from './platforms.ts'

// Under which names a delivery keeps what was done for it. Stored files rely on them.

/** `services`: of the services of the platform's page. `click` and `coverCheck`: of its form, where it has such records. */
export function recordKeys(platform: PlatformId) {
  const { prefix, stage = `${prefix}ApiStage`, attempt, click, coverCheck } = platformMetadata[platform].records
  const services = {
    mode: `${prefix}PublicationMode`,
    stage,
    uid: `${prefix}ApiUid`,
    media: `${prefix}ApiMedia`,
    submission: `${prefix}ApiSubmission`,
    result: `${prefix}ApiResult`,
    receipt: `${prefix}ApiReceipt`,
    history: `${prefix}ApiSubmissionHistory`,
    ...(attempt && { attempt }),
  }
  return { services, click, coverCheck }
}
