import { Agent, fetch } from 'undici'
import type { Machine } from '../../../src/desktop/local/open-machine.ts'
import type { PackStore } from './store.ts'

const CARD = 'NVIDIA GeForce RTX 4060, 8188, 7600, 560.94'

/** A suitable machine, whatever it is in truth. Its card is only played: the processor does the work. */
export function simulatedMachine(
  { catalogue, certificate }: Pick<PackStore, 'catalogue' | 'certificate'>,
  port?: number,
): Machine {
  const dispatcher = new Agent({ connect: { ca: certificate }, headersTimeout: 0, bodyTimeout: 0 })
  return {
    catalogue,
    port,
    system: {
      platform: 'win32',
      arch: 'x64',
      memory: 32 * 2 ** 30,
      disk: 200 * 2 ** 30,
      simulated: true,
      run: async () => ({ stdout: CARD }),
      fetch: (url, options) => fetch(url, { ...options, dispatcher }),
    },
  }
}
