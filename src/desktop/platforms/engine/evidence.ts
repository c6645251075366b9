import type { Delivery, PublishReceipt, PublishSubmission } from '../../../shared/publishing/delivery.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { recordKeys } from '../../../shared/publishing/record-keys.ts'
import { statusRule } from '../../../shared/publishing/status.ts'
import type { BridgeSubmission } from './api-operations.ts'

// What a delivery's records prove about its post.

/** What the services of the platform's page did for it. */
export interface ServiceRecords {
  /** Which way it goes: by those services, or by the page's form. */
  mode?: 'api' | 'dom'
  stage?: string
  /** The person whom the page has seen. */
  uid?: string
  media?: unknown
  /** By which the platform tells this attempt to post from the next, where it wants that. */
  attempt?: string
  /** On disk before anything leaves. */
  submission?: PublishSubmission | null
  result?: BridgeSubmission | null
  receipt?: PublishReceipt | null
  history?: EndedAttempt[]
}

/** What a click on the form's button left: on disk before it, as well. */
export interface ClickRecord {
  /** Stored by earlier versions when the page did not let itself be clicked. */
  guardRejected?: boolean
  /** The platform hasn't taken the post. */
  refused?: true
  [field: string]: unknown
}

/** An attempt of which is known that it came to nothing. */
export interface EndedAttempt {
  outcome: Outcome
  verifiedAt?: number | null
  [field: string]: unknown
}
export type Outcome = 'explicitly-confirmed-not-published' | 'guard-rejected-before-send' | 'refused-by-platform'

type Records = Partial<Delivery> & Pick<Delivery, 'platform'>

export function servicesOf(delivery: Records): ServiceRecords {
  const entries = Object.entries(recordKeys(delivery.platform).services)
  return Object.fromEntries(entries.map(([name, key]) => [name, delivery[key]]))
}

/** The same as values for the delivery. */
export function serviceValues(platform: PlatformId, records: ServiceRecords): Partial<Delivery> {
  const { services } = recordKeys(platform)
  const entries = Object.entries(services).filter(([name]) => name in records)
  return Object.fromEntries(entries.map(([name, key]) => [key, records[name as keyof ServiceRecords]]))
}

export function clickOf(delivery: Records): ClickRecord | undefined {
  const { click } = recordKeys(delivery.platform)
  return click ? ((delivery[click] as ClickRecord | null | undefined) ?? undefined) : undefined
}

export function clickValues(platform: PlatformId, record: ClickRecord | null): Partial<Delivery> {
  const { click } = recordKeys(platform)
  return click ? { [click]: record } : {}
}

/** What was written before the post left, whichever way it took. */
export const submissionOf = (delivery: Records): Partial<PublishSubmission> | undefined =>
  servicesOf(delivery).submission ?? clickOf(delivery)

/** Its page's services have sent it: then only they can tell what came of it. */
export function sentByServices(delivery: Delivery): boolean {
  const { submission, receipt } = servicesOf(delivery)
  return !!submission || !!receipt
}

const wasClicked = (delivery: Delivery): boolean => {
  const click = clickOf(delivery)
  return click !== undefined && !click.guardRejected
}

/** The platform may have the post: then it is never posted again by itself. */
export const hasSentPublication = (delivery: Delivery): boolean =>
  statusRule(delivery.status).sent === true || sentByServices(delivery) || wasClicked(delivery)

/**
 * Of a delivery that the user has cancelled: the platform may have the post all the same, so its credits stay held.
 * `wentOn` when the user had it tried once more after finding nothing there.
 */
export function mayCostCredits(delivery: Delivery, wentOn: boolean): boolean {
  const { cancelPreviousStatus: before, publishAttempt } = delivery
  return (
    delivery.cancellationNeedsReconcile === true ||
    (delivery.canceledAfterSubmission === true && !wentOn) ||
    sentByServices(delivery) ||
    !!publishAttempt ||
    wasClicked(delivery) ||
    (!!before && statusRule(before).sent === true)
  )
}

/** Another attempt would be another question to the user. */
export const attemptMark = (delivery: Delivery): string =>
  JSON.stringify([delivery.publishAttempt, servicesOf(delivery).submission, clickOf(delivery)])

/** Takes an attempt that surely came to nothing out of the delivery's way, into its history. */
export function ended(delivery: Delivery, outcome: Outcome): Partial<Delivery> {
  const { platform, publishAttempt, publishAttemptHistory = [], verifiedAt } = delivery
  const { submission, result, history } = servicesOf(delivery)
  const click = clickOf(delivery)
  const { click: clickKey } = recordKeys(platform)
  const end: EndedAttempt = {
    outcome,
    ...(outcome === 'explicitly-confirmed-not-published' && { verifiedAt }),
    ...(outcome === 'guard-rejected-before-send' && { guardRejected: true }),
  }
  const archive = (kept: unknown, entry: object) => [...((kept as object[] | undefined) ?? []), entry]
  return {
    ...(submission &&
      serviceValues(platform, {
        submission: null,
        result: null,
        history: archive(history, { ...submission, result: result ?? null, ...end }) as EndedAttempt[],
      })),
    ...(click && {
      [clickKey!]: null,
      [`${clickKey}History`]: archive(delivery[`${clickKey}History`], { ...click, ...end }),
    }),
    ...(publishAttempt && {
      publishAttempt: undefined,
      publishAttemptHistory: [...publishAttemptHistory, { ...publishAttempt, ...end }],
    }),
  }
}
