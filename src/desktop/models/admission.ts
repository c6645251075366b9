import type { AccountSummary } from '../../shared/account/account.ts'
import type { BillingCapability } from '../../shared/account/billing.ts'
import type { PriceCatalog } from '../../shared/account/pricing.ts'
import type { BillingContext, CallContext } from '../../shared/tasks/task.ts'
import type { ChargedRecord } from './scope.ts'

/** What the account server is told of an operation before its first model call. */
export interface OperationAdmission {
  request_key: string
  capability: BillingCapability
  price_version: number
  source_key?: string
  duration?: number
  asset_units?: Record<string, number>
  context?: CallContext
  cloud_standard_credits?: number
  speech_text?: string
  pronunciation_version?: number
}

interface Prices {
  catalog: PriceCatalog & { version: number }
  access: AccountSummary | null
}

/**
 * Describes an operation for its admission, and says what to remember of it: a repeated admission names the same source,
 * text and credits again, whatever has become of them by then, and the prices that hold now.
 */
export function describeOperation(
  task: ChargedRecord,
  capability: BillingCapability,
  { catalog, access }: Prices,
): { admission: OperationAdmission; remembered: BillingContext } {
  const { id, payload, billingContext: earlier, callContext, sourceSeconds } = task
  const source = task.operation === 'talk' ? (earlier ? earlier.sourceKey : payload.speechId) : payload.mainId
  const credits = standardTalkCredits(capability, { catalog, access }, earlier)
  const speech = speechText(task, capability, catalog)
  return {
    admission: {
      request_key: id,
      capability,
      price_version: catalog.version,
      source_key: source,
      duration: payload.duration ?? sourceSeconds,
      asset_units: payload.assetUnits,
      context: callContext,
      cloud_standard_credits: credits,
      speech_text: speech?.speechText,
      pronunciation_version: speech?.pronunciationVersion,
    },
    remembered: {
      ...earlier,
      capability,
      priceVersion: catalog.version,
      sourceKey: source,
      ...(credits !== undefined && { cloudStandardCredits: credits }),
      ...speech,
    },
  }
}

function standardTalkCredits(
  capability: BillingCapability,
  { catalog, access }: Prices,
  earlier: BillingContext | undefined,
): number | undefined {
  const ownPrices = capability.startsWith('TALK_') && !!access?.cloud_standard_prices?.length
  if (earlier ? earlier.cloudStandardCredits === undefined : !ownPrices) return undefined
  const rule = catalog.rules?.find(candidate => candidate.capability === capability && candidate.configured !== false)
  const credits = earlier?.cloudStandardCredits ?? rule?.credits
  if (typeof credits !== 'number' || !Number.isSafeInteger(credits) || credits <= 0)
    throw new Error('标准质量费用未就绪，请刷新账号后再生成')
  return credits
}

function speechText(
  { payload, billingContext: earlier }: ChargedRecord,
  capability: BillingCapability,
  catalog: PriceCatalog,
): Pick<BillingContext, 'speechText' | 'pronunciationVersion'> | undefined {
  const byCharacter = catalog.rules?.some(rule => rule.capability === 'SPEECH' && rule.unit === 'CHARACTER')
  const text = earlier ? earlier.speechText : capability === 'SPEECH' && byCharacter ? payload.text : undefined
  if (!text) return undefined
  return { speechText: text, pronunciationVersion: earlier?.pronunciationVersion ?? payload.pronunciationVersion }
}
