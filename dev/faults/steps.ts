/** The road from an account to a saved work, and the other things that cost. */
export const STEPS = [
  'sign-in',
  'write',
  'speech',
  'talk',
  'plan',
  'render',
  'save',
  'music',
  'picture',
  'person',
  'batch',
] as const
export type Step = (typeof STEPS)[number]
