/*
 * Drives the sampler through its public functions, mostly with scripted command answers and a
 * clock fixed at 5000, so whole snapshots and probe reports can be compared. The first tests
 * follow single collections: which commands are sent, what is remembered between rounds and how
 * rows and sources are merged. The group over time uses fake timers to check the pace, the stored
 * window and the energy figures. One test starts real shell scripts to cover environment, working
 * folder, exit codes and timeouts. Log lines go to a shared array that is emptied before each
 * test.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import type { GpuSample } from '../../../../common/types/compute.ts'
import { ownedPids } from '../../install/processes/ownedProcesses.ts'
import { createComputeMetricsSampler, type ComputeMetricsOptions } from './sampler.ts'

const QUERY = '--query-gpu=index,name,utilization.gpu,memory.used,memory.total,power.draw,clocks.current.graphics'
/**
 * Two columns are enough although five metrics are requested, because a dump is read by its
 * header.
 */
const DUMP_HEADER = 'Timestamp, DeviceId, GPU Utilization (%), GPU Memory Used (MiB)'

/** Tools that answer by the first words of their command line; whatever has no answer fails. */
function scriptedTools(answers: Record<string, string | (() => string)>) {
  const commands: string[] = []
  return {
    commands,
    run: async (command: string, args: string[]) => {
      const line = [command, ...args].join(' ')
      // Recorded before the answer is looked up, so commands that fail are in the list too.
      commands.push(line)
      // The first key that fits wins, in the order the test wrote them, so a longer beginning must
      // stand before a shorter one that it contains.
      const answer = Object.entries(answers).find(([start]) => line.startsWith(start))?.[1]
      if (answer === undefined) throw new Error(`spawn ${command} ENOENT`)
      // A function is called anew for each command, which lets a test change or break a tool
      // between two rounds.
      return typeof answer === 'string' ? answer : answer()
    },
    isStuck: () => false,
  }
}

function sampler(answers: Parameters<typeof scriptedTools>[0], options: ComputeMetricsOptions = {}) {
  const commands = scriptedTools(answers)
  // The options come last so that a test can replace the platform, the clock or the counters. With
  // the fixed clock, every time in a snapshot or report is exactly 5000.
  return {
    ...createComputeMetricsSampler({ platform: 'linux', commands, now: () => 5000, log, ...options }),
    commands: commands.commands,
  }
}

/** The log of the last sampler. */
let lines: string[]
const log = { info: (line: string) => void lines.push(line), warn: (line: string) => void lines.push(line) }
beforeEach(() => void (lines = []))

/**
 * Host memory is read from the real machine, so its values can't be fixed.
 */
const host = { memUsedMiB: expect.any(Number), memTotalMiB: expect.any(Number) }

test("without any GPU tool there is the computer's memory", async () => {
  const { collectComputeSnapshot, computeMetricsProbeReport, latestComputeSnapshot } = sampler({})
  const snapshot = await collectComputeSnapshot()
  expect(snapshot).toEqual({ ts: 5000, source: 'host', host, gpus: [] })
  expect(snapshot.host.memTotalMiB).toBeGreaterThan(snapshot.host.memUsedMiB)
  // A snapshot asked for directly isn't stored: samples are added by the timer's turns alone.
  expect(latestComputeSnapshot()).toBeNull()
  // The second round must add no line. The failures are already noted, and the dialect and the
  // empty catalogue are kept although the commands that look for them failed.
  const told = lines.length
  await collectComputeSnapshot()
  expect(lines.length).toBe(told)
  // A failed --help counts as an empty text, which means the dump dialect. The error isn't a
  // ProcessError, so its message is reported without an exit code.
  expect(computeMetricsProbeReport()).toEqual({
    platform: 'linux',
    wddm: { adapters: [] },
    voridu: { bin: 'voridu-smi', lastError: 'spawn voridu-smi ENOENT' },
    dravix: { bin: 'vexmon', dialect: 'dump', devices: [], lastError: 'spawn vexmon ENOENT' },
  })
})

test("an older build of the maker's tool is asked device by device", async () => {
  // Device 1 has no scripted dump, so its command fails in each round while device 0 still gives
  // its row.
  const { collectComputeSnapshot, commands, computeMetricsProbeReport } = sampler({
    'vexmon --help': 'dump   Dump statistics',
    'vexmon discovery': 'Device ID,Device Name,Memory Physical Size\n0,Dravix A7,16 GiB\n1,Dravix B5,N/A',
    'vexmon dump -d 0': `${DUMP_HEADER}\n06:00, 0, 64.0, 8192.0`,
  })
  // The dump carries no total; 16384 MiB is the 16 GiB from the discovery.
  const gpu = { id: '0', name: 'Dravix A7', vendor: 'dravix', utilPct: 64, memUsedMiB: 8192, memTotalMiB: 16384 }
  expect(await collectComputeSnapshot()).toEqual({ ts: 5000, source: 'vexmon', host, gpus: [gpu] })
  await collectComputeSnapshot()
  const dumps = ['vexmon dump -d 0 -m 0,1,2,5,18 -n 1', 'vexmon dump -d 1 -m 0,1,2,5,18 -n 1']
  // Help and discovery are asked once, the dumps in both rounds. The failing device is asked again
  // each time.
  expect(commands.filter((line) => line.startsWith('vexmon'))).toEqual([
    'vexmon --help',
    'vexmon discovery --dump 1,2,16',
    ...dumps,
    ...dumps,
  ])
  // No error is left although device 1 failed last: a round that gives at least one row clears it.
  expect(computeMetricsProbeReport().dravix).toEqual({
    bin: 'vexmon',
    dialect: 'dump',
    devices: ['0', '1'],
    lastOkAt: 5000,
  })
})

test('a newer build is asked for as much as it knows, and from then on for that', async () => {
  let isBroken = false
  // The key ends in " --format" so that it fits this exact set of fields. Without that ending it
  // would also answer the first, longer query and no fallback would be tested.
  const { collectComputeSnapshot, commands, computeMetricsProbeReport } = sampler(
    {
      '/opt/vexmon --help': '--query-gpu=<fields>',
      '/opt/vexmon discovery': '0,Dravix A7,16 GiB',
      '/opt/vexmon --query-gpu=index,name,utilization.gpu,memory.used,memory.total --format': () => {
        if (isBroken) throw new Error('device lost')
        // The total is missing here and has to come from the discovery, whose answer has no header
        // line.
        return '0, Dravix A7 Graphics, 71, 9001, N/A'
      },
      'voridu-smi': '0, Quorvin Q200, GPU-1, 37, 8192, 24576, 120, 2100',
    },
    { vexmonPath: '/opt/vexmon' },
  )
  expect(await collectComputeSnapshot()).toMatchObject({
    source: 'mixed',
    gpus: [
      { name: 'Quorvin Q200', powerW: 120 },
      { id: '0', name: 'Dravix A7 Graphics', utilPct: 71, memUsedMiB: 9001, memTotalMiB: 16384 },
    ],
  })
  expect(computeMetricsProbeReport().dravix.command).toBe(
    '--query-gpu=index,name,utilization.gpu,memory.used,memory.total',
  )
  isBroken = true
  expect((await collectComputeSnapshot()).source).toBe('voridu-smi')
  // Two queries in the first round, one refused and one answered, and a single one in the second.
  // Once a set of fields has worked, a failure doesn't lead back to the other sets.
  expect(commands.filter((line) => line.includes('/opt/vexmon --query'))).toHaveLength(3)
  // Index 3 is the first query: the other tool, the help and the discovery were started before it.
  expect(commands[3]).toContain(`${QUERY} --format=csv,noheader,nounits`)
  // The time of the last success stays beside the newer error, so the report tells both.
  expect(computeMetricsProbeReport().dravix).toMatchObject({ lastError: 'device lost', lastOkAt: 5000 })
})

test("on Windows the counters give the rows, and the maker's tool is never run", async () => {
  const counted: GpuSample = {
    id: '0',
    name: 'Quorvin Q200',
    vendor: 'voridu',
    memUsedMiB: 90,
    memTotalMiB: 128,
    dedicatedTotalMiB: 128,
  }
  const tool = { 'voridu-smi.exe': '0, Quorvin Q200, GPU-1, 37, 8192, 24576, 120, 2100' }
  const windows: ComputeMetricsOptions = { platform: 'win32', vexmonPath: 'C:\\tools\\vexmon.exe' }
  const both = sampler(tool, { ...windows, collectWddm: () => [counted] })
  // Memory stays at the counter's 90 MiB, and the tool adds power and frequency. Its 37 % is
  // dropped on Windows. The source is mixed because both answered, even though they end up in one
  // row.
  expect(await both.collectComputeSnapshot()).toEqual({
    ts: 5000,
    source: 'mixed',
    host,
    gpus: [{ ...counted, powerW: 120, freqMHz: 2100 }],
  })
  // The single command is the other tool's; this one isn't even asked for its help.
  expect(both.commands).toHaveLength(1)
  expect(both.computeMetricsProbeReport()).toEqual({
    platform: 'win32',
    wddm: { adapters: ['Quorvin Q200'], lastOkAt: 5000 },
    voridu: { bin: 'voridu-smi.exe', lastOkAt: 5000 },
    dravix: {
      bin: 'C:\\tools\\vexmon.exe',
      devices: [],
      lastError: 'disabled on Windows: vexmon Nullvane queries reset Vulkan llama.cpp (ErrorDeviceLost)',
    },
  })
  const noCounters = sampler(tool, { ...windows, collectWddm: () => Promise.reject(new Error('gone')) })
  // When the counters fail, the collection still succeeds with the tool's row alone. Utilisation
  // stays away even then, since it is removed before the merge.
  const [gpu] = (await noCounters.collectComputeSnapshot()).gpus
  expect([gpu?.memUsedMiB, gpu?.utilPct, noCounters.computeMetricsProbeReport().wddm?.lastError]).toEqual([
    8192,
    undefined,
    'gone',
  ])
})

describe('over time', () => {
  // Date is faked along with the timers, so a sampler that gets Date.now as its clock moves with
  // them from 0.
  beforeEach(() => void vi.useFakeTimers({ now: 0 }))
  afterEach(() => void vi.useRealTimers())

  const gpuAt = (watts: number): GpuSample => ({ id: '0', name: 'Q', vendor: 'voridu', powerW: watts })

  test('the latest four minutes are kept, and a longer turn has no energy', async () => {
    const seen: number[] = []
    const metrics = sampler({}, { now: Date.now, collectWddm: () => [gpuAt(36)] })
    metrics.setComputeMetricsSink(({ ts }) => {
      seen.push(ts)
      // The sample is stored before the sink is called, and the error is caught, so one failing
      // sink costs neither that sample nor the following ones.
      if (ts === 2000) throw new Error('the window is gone')
    })
    metrics.startComputeMetricsSampler()
    // A second start must change nothing, or two timers would run and one stop would end just one
    // of them.
    metrics.startComputeMetricsSampler()
    await vi.advanceTimersByTimeAsync(60_000)
    // The first sample is taken at once, so a minute gives 0, 2000 … 60000, which is 31 samples.
    expect(seen).toEqual(Array.from({ length: 31 }, (_, index) => index * 2000))
    // After 50001 come the samples at 52, 54, 56, 58 and 60 seconds. 36 W for 60 s is 36 × 60 /
    // 3600 = 0.6 Wh, and a span of no length has no energy.
    expect([
      metrics.computeWindowSince(50_001).sampleCount,
      metrics.computeEnergyWhSince(0),
      metrics.computeEnergyWhSince(60_000),
    ]).toEqual([5, 0.6, undefined])

    await vi.advanceTimersByTimeAsync(240_000)
    // Of 151 samples the last 120 remain, the oldest at 62000. A turn that began at 0 has lost its
    // start and gets no figure; one from 200000 covers 100 s, which is 1 Wh.
    expect([
      metrics.computeWindowSince(0).sampleCount,
      metrics.computeEnergyWhSince(0),
      metrics.computeEnergyWhSince(200_000),
    ]).toEqual([120, undefined, 1])
    metrics.stopComputeMetricsSampler()
    await vi.advanceTimersByTimeAsync(10_000)
    expect(metrics.latestComputeSnapshot()?.ts).toBe(300_000)
  })

  test('while nothing works and nobody looks, a minute passes between two samples', async () => {
    const seen: number[] = []
    let isWorking = false
    const metrics = sampler({}, { now: Date.now, collectWddm: () => [gpuAt(36)] })
    metrics.setComputeMetricsSink(({ ts }) => void seen.push(ts / 1000))
    metrics.startComputeMetricsSampler(() => isWorking)
    await vi.advanceTimersByTimeAsync(121_000)
    // The timer goes on firing every two seconds at rest and skips its turn, so work is noticed at
    // the next firing, here at 122.
    isWorking = true
    await vi.advanceTimersByTimeAsync(4000)
    isWorking = false
    await vi.advanceTimersByTimeAsync(5000)
    // The last sample, from 124, is older than two intervals, so a fresh one is collected. It goes
    // to the caller and not to the sink, which is why 130 is missing from the list.
    const whenLookedAt = await metrics.lookAtCompute()
    await vi.advanceTimersByTimeAsync(180_000)
    metrics.stopComputeMetricsSampler()
    // Looking lasts less than 60 s after 130, so 188 is the last quick sample and the 190 in this
    // list is cut off below. The next ones follow a minute apart, at 248 and 308.
    const whileLookedAt = Array.from({ length: 30 }, (_, index) => 130 + 2 * (index + 1))
    expect([whenLookedAt.ts, seen]).toEqual([130_000, [0, 60, 120, 122, 124, ...whileLookedAt.slice(0, -1), 248, 308]])
  })

  test('a turn during which the computer slept has no energy', async () => {
    const metrics = sampler({}, { now: Date.now, collectWddm: () => [gpuAt(36)] })
    metrics.startComputeMetricsSampler()
    await vi.advanceTimersByTimeAsync(10_000)
    // Moves the clock without firing the timers in between, as sleep does. The gap of nearly eight
    // hours exceeds the longest allowed one, so no energy is made up for it.
    vi.setSystemTime(8 * 3_600_000)
    const onWaking = metrics.computeEnergyWhSince(5000)
    await vi.advanceTimersByTimeAsync(10_000)
    // A span that begins after waking is measured again: 36 W for 5 s is 0.05 Wh.
    expect([onWaking, metrics.computeEnergyWhSince(5000), metrics.computeEnergyWhSince(Date.now() - 5000)]).toEqual([
      undefined,
      undefined,
      0.05,
    ])
    metrics.stopComputeMetricsSampler()
  })

  test('a slow collection makes samples rarer, and whoever asks meanwhile waits for it', async () => {
    let collections = 0
    const metrics = sampler(
      {},
      {
        now: Date.now,
        collectWddm: async () => {
          collections += 1
          await new Promise((resolve) => setTimeout(resolve, 5000))
          return []
        },
      },
    )
    metrics.startComputeMetricsSampler()
    const asked = metrics.collectComputeSnapshot()
    await vi.advanceTimersByTimeAsync(12_500)
    // The collections begin at 0, 6000 and 12000, because turns that fall into a running one are
    // skipped. A snapshot gets its time at the end, so the second carries 11000.
    expect([collections, metrics.latestComputeSnapshot()?.ts]).toEqual([3, 11_000])
    // The caller joined the first collection and gets its result instead of starting another.
    expect((await asked).ts).toBe(5000)
    metrics.stopComputeMetricsSampler()
  })
})

test.skipIf(process.platform === 'win32')(
  'a real tool: its failure is told in its own words, and one that hangs is never doubled',
  async () => {
    const tools = temporaryFolder()
    const tool = (name: string, script: string) => {
      writeFileSync(join(tools, name), `#!/bin/sh\n${script}\n`)
      chmodSync(join(tools, name), 0o755)
    }
    // Passes its environment and its folder on, as the maker's tool must get them.
    tool('vexmon', '[ "$1" = --help ] && echo --query-gpu || echo "0, $OMNIVAR_DEVICE_SELECTOR $(pwd), 1, 2, 3, 4, 5"')
    // The folder goes in front so that a tool called by its bare name is found there, while the
    // scripts still reach the system's commands.
    vi.stubEnv('PATH', `${tools}:${process.env.PATH}`)
    try {
      const metrics = createComputeMetricsSampler({ vexmonPath: join(tools, 'vexmon'), log })
      const voriduErrors: unknown[] = []
      for (let round = 0; round < 2; round += 1) {
        // The script echoes the selector and its folder as the name, so "* " and the path prove
        // that both arrived. The 5 is the seventh cell, the frequency.
        expect((await metrics.collectComputeSnapshot()).gpus).toMatchObject([{ name: `* ${tools}`, freqMHz: 5 }])
        voriduErrors.push(metrics.computeMetricsProbeReport().voridu.lastError)
      }
      // The same error in both rounds shows that a missing tool is tried again each time, which is
      // what lets one installed later be picked up.
      expect(voriduErrors).toEqual(Array(2).fill('exit -1: Process error: spawn voridu-smi ENOENT'))
      // Installed while the application runs.
      tool('voridu-smi', 'echo "No devices" >&2; echo "were found" >&2; exit 6')
      await metrics.collectComputeSnapshot()
      // Standard error is preferred, and its lines are joined into one.
      expect(metrics.computeMetricsProbeReport().voridu.lastError).toBe('exit 6: No devices | were found')

      // Leaves a child in the background as well, so ending the script alone wouldn't end
      // everything it started.
      tool('voridu-smi', 'sleep 60 & sleep 60')
      // Just the timeouts are faked, to jump over the 2500 ms limit; the process itself is real
      // and needs the rest of the event loop.
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
      const hanging = metrics.collectComputeSnapshot()
      await vi.advanceTimersByTimeAsync(2500)
      vi.useRealTimers()
      await hanging
      expect(metrics.computeMetricsProbeReport().voridu.lastError).toBe('exit -1: Process timeout after 2500ms')
      // Processes take a moment to disappear after they are ended, so the list is polled until it
      // is empty.
      await expect.poll(() => ownedPids('voridu-smi')).toEqual([])
    } finally {
      vi.unstubAllEnvs()
    }
  },
)

test("a tool that can't even be killed isn't started again", async () => {
  // With both tools reported as stuck, no command may be started, not even the one for the help
  // text.
  const commands = { ...scriptedTools({}), isStuck: () => true }
  const metrics = createComputeMetricsSampler({ platform: 'linux', commands, log })
  await metrics.collectComputeSnapshot()
  const { voridu, dravix } = metrics.computeMetricsProbeReport()
  expect([commands.commands, voridu.lastError, dravix.lastError]).toEqual([
    [],
    'an earlier run has not ended',
    'an earlier run has not ended',
  ])
})
