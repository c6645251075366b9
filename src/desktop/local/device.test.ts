/*
 * Checks how a machine is measured, judged and turned into routes. The card tool is replaced by a
 * function that returns a given text or throws a given error, and the disk size is given, so no
 * real hardware is asked. Reports and standings for the later tests are built by hand, which lets
 * them sit right at a limit.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import type { HardwareReport } from '../../shared/tasks/routing.ts'
import { ProgramError } from '../base/programs.ts'
import { cardOf, eligibility, lookAtMachine, routing } from './device.ts'
import type { System } from './types.ts'

const GB = 2 ** 30
const WINDOWS = { platform: 'win32', arch: 'x64', memory: 16 * GB, disk: 100 * GB }

/** What a machine is found to be whose card tool says this, or fails so. */
const look = (told: string | Error, machine: Partial<System> = {}) =>
  lookAtMachine(
    {
      ...WINDOWS,
      fetch: undefined as never,
      ...machine,
      run: async () => {
        if (told instanceof Error) throw told
        return { stdout: told }
      },
    },
    'nowhere',
  )

test('a machine is measured, and a check that fails is no missing card', async () => {
  // The second card has 0 MB free, which is a valid reading, and the carriage returns must not end
  // up in the driver version.
  const { gpus, maxVramMB } = await look(
    'NVIDIA GeForce RTX 3060, 12288, 11000, 555.1\r\nNVIDIA T400, 2048, 0, 555.1\r\n',
  )
  assert.deepEqual(gpus[1], { name: 'NVIDIA T400', vendor: 'NVIDIA', vramMB: 2048, freeMB: 0, driver: '555.1' })
  assert.equal(maxVramMB, 12_288)
  assert.equal((await look('No devices were found')).gpuError, '当前设备没有 NVIDIA 显卡')
  const none = [
    new ProgramError('nvidia-smi', true, 'No devices were found'),
    new ProgramError('nvidia-smi', true, '', false),
  ]
  for (const error of none)
    assert.equal((await look(error)).gpuError, '当前设备未安装 NVIDIA 检查工具或没有 NVIDIA 显卡')
  assert.deepEqual((await look(new Error('never asked'), { platform: 'darwin' })).gpus, [])
  // In turn: no output, another maker, more memory free than there is, a blank free value, and a
  // plain failure. A blank must not be read as 0.
  const wrong = ['', 'Radeon, 12288, 1, 1', 'NVIDIA A, 100, 200, 1', 'NVIDIA A, 100, , 1', new Error('it hangs')]
  // Each look pauses two seconds before its second try, so they run side by side.
  await Promise.all(wrong.map(told => assert.rejects(look(told), { code: 'LOCAL_HARDWARE_CHECK_FAILED' })))
})

test('a check that never ends is given up, and nobody waits longer', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const looking = lookAtMachine({ ...WINDOWS, fetch: undefined as never, run: () => new Promise(() => {}) }, 'nowhere')
  // Thirty ticks of 1000 ms reach the limit of 30,000; the program's own promise never settles.
  for (let second = 0; second < 30; second++) t.mock.timers.tick(1000)
  await assert.rejects(looking, { code: 'LOCAL_HARDWARE_CHECK_FAILED' })
})

test('cards and memory may tell a little less than is printed on them', () => {
  const report = (vramMB: number, memory = 16, free = 25): HardwareReport => ({
    platform: 'win32',
    arch: 'x64',
    ramBytes: memory * GB,
    freeBytes: free * GB,
    gpuError: '',
    maxVramMB: vramMB,
    gpus: [{ name: 'NVIDIA A', vendor: 'NVIDIA', vramMB, freeMB: 0, driver: '1' }],
  })
  const checks = (of: HardwareReport) => eligibility(of).checks.map(({ ok }) => ok)
  // Just inside: 7681 is above 7680, 7.6 above 7.5, and exactly 25 GB of disk is enough.
  assert.deepEqual(checks(report(7681, 7.6)), [true, true, true, true])
  // The limits for card and memory are themselves too little, so 7680 and 7.5 fail.
  assert.deepEqual(checks(report(7680, 7.5, 24.9)), [true, false, false, false])
  assert.ok(eligibility(report(8192, 16, 1)).supported, 'a full disk changes no route')
  assert.equal(cardOf(report(8192)), 'NVIDIA A')
  assert.equal(cardOf(report(4096)), undefined)
})

test('whatever this machine can not do is done in the cloud; only a download is waited for', () => {
  const at = {
    capabilities: new Set(['SCRIPT', 'TALK_720'] as const),
    edition: 'PRO',
    pack: 'ready',
    hardware: 'supported',
  } as const
  const routes = (change: Partial<Parameters<typeof routing>[0]>) => {
    const { capabilityRoutes, preparationRequired } = routing({ ...at, ...change })
    const local = Object.entries(capabilityRoutes).filter(([, { executionMode }]) => executionMode === 'local')
    return [local.map(([name]) => name).join(' '), preparationRequired]
  }
  assert.deepEqual(routes({}), ['SCRIPT TALK_720', false])
  // The CLOUD edition sends talk work away but leaves SCRIPT on this machine.
  assert.deepEqual(routes({ edition: 'CLOUD' }), ['SCRIPT', false])
  // A pack still to be downloaded keeps its local routes, and the work waits for it.
  assert.deepEqual(routes({ pack: 'needed' }), ['SCRIPT TALK_720', true])
  for (const change of [
    { pack: 'absent' },
    { pack: 'unusable' },
    { hardware: 'unsupported' },
    { hardware: 'error' },
  ] as const)
    assert.deepEqual(routes(change), ['', false])
  // While the check runs nothing is routed here, yet preparation is already required.
  assert.deepEqual(routes({ hardware: 'checking' }), ['', true])
})
