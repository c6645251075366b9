import type { PublishRun } from './publish-run.ts'

// Every wait of a publisher takes the run's clock, and ends with the run.

/** Fails once the run is stopped. Nobody hears of that: a stopped run writes nothing more. */
export async function pause(run: PublishRun, milliseconds: number): Promise<void> {
  if (!(await run.wait(milliseconds))) throw new Error('发布已停止')
}

/** Looks until something is found, but no longer than the limit; then there is nothing. */
export async function waitFor<Found>(
  run: PublishRun,
  { every, limit }: { every: number; limit: number },
  look: () => Promise<Found | undefined | false>,
): Promise<Found | undefined> {
  const end = run.now() + limit
  for (;;) {
    const found = await look()
    if (found) return found
    if (run.now() + every > end) return
    await pause(run, every)
  }
}
