/** Waits until all of it has ended, whatever fails on the way, and then says what did. */
export async function allEnded(work: Promise<unknown>[]): Promise<void> {
  const failed = (await Promise.allSettled(work)).find(end => end.status === 'rejected')
  if (failed) throw failed.reason
}
