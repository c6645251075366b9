/** The road from an account to a saved work, and the other things that cost. */
export const STEPS = [
  'sign-in',
  'analyse',
  'suggest',
  'write',
  'speech',
  'talk',
  'plan',
  'render',
  'save',
  'words',
  'platform',
  'publish',
  'music',
  'picture',
  'person',
  'batch',
] as const
export type Step = (typeof STEPS)[number]
