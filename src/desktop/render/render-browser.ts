import { availableParallelism, freemem, totalmem } from 'node:os'

// How much of the machine a render may take, and how its browser is started.

export interface RenderPolicy {
  gpu: 'auto' | 'software'
  workers: 1 | 2
}

const GiB = 1024 ** 3

/** A second page draws only where the user keeps enough of the machine to work on. */
export function policy({
  platform = process.platform as string,
  total = totalmem(),
  free = freemem(),
  cores = availableParallelism(),
} = {}): RenderPolicy {
  const windows = platform === 'win32'
  const roomy = total >= 16 * GiB && free >= 4 * GiB && cores >= 4
  return { gpu: windows ? 'auto' : 'software', workers: windows && roomy ? 2 : 1 }
}

export const browserSwitches = (gpu: RenderPolicy['gpu']): string[] => [
  ...(gpu === 'software' ? ['--disable-gpu'] : []),
  // Pages that nobody sees paint at full speed, and a picture waits for no screen.
  '--disable-frame-rate-limit',
  '--disable-gpu-vsync',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // The same pixels on every machine.
  '--force-color-profile=srgb',
  '--disable-lcd-text',
  '--font-render-hinting=none',
  '--hide-scrollbars',
  '--mute-audio',
  // Documents load the files beside them; they open no windows and are granted nothing.
  '--allow-file-access-from-files',
  '--block-new-web-contents',
  '--deny-permission-prompts',
  // No address leads anywhere, for sockets neither.
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  // Frames stay in the page's process, where their requests are seen.
  '--disable-features=Translate,BackForwardCache,IsolateSandboxedIframes',
]
