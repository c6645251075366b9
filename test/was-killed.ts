/** Did a process kill itself? Windows knows no signals: there it ends with a plain 1. */
export const wasKilled = (code: number | null, signal: NodeJS.Signals | null): boolean =>
  signal === 'SIGKILL' || (process.platform === 'win32' && code === 1)
