/**
 * Milliseconds since then. What lies in the future was written down by a clock that has been put right meanwhile: it may be
 * as long ago as you like.
 */
export const elapsed = (since: number, now = Date.now()): number =>
  since > now ? Number.POSITIVE_INFINITY : now - since
