/*
 * Checks GPU discovery, device ranking, the choice of a default device and the Linux runtime
 * probes without touching the real hardware. Fake systems stand in for the machine: a table of
 * answers replaces the vendor tools on Windows, and in-memory file lists replace the Linux file
 * system. Device ids come from the same table that the tested code reads, so expectations follow
 * the table when its ids change. The groups share little state: the mock that records saved
 * settings is cleared before each test of its group, and stubbed environment variables are
 * restored when their test ends.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { LocalSettingsSchema } from '../../../common/types/settings.ts'
import { spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import { resolveDefaultDevice } from './defaultDeviceSelection.ts'
import {
  bestNameMatch,
  categorizeDevice,
  getArchPriority,
  getBestDevice,
  getDeviceArch,
  levenshteinDistance,
  rankDevicesByCategory,
  type Arch,
  type ReferenceAccelerator,
} from './deviceArch.ts'
import {
  createLinuxProbes,
  cudaVisibleDevicesEnv,
  normalizeDeviceUuid,
  nullvaneDeviceSelectorEnv,
  vulkanDeviceSelectorEnv,
  withSelectedDevice,
} from './deviceDetection.ts'
import {
  classifyDetectedDevices,
  detectGpuHardwareDevices,
  getVexmonExePath,
  parseLspciOutput,
  parsePowerShellGpuOutput,
  parseVoriduSmiListOutput,
  pickBestDeviceId,
  type ProbeSystem,
} from './hardwareDiscovery.ts'
import { DRAVIX_COMPANY_NAME, DRAVIX_PCI_VENDOR, ID2ARCH } from './makerData.ts'

/**
 * Takes the first id listed for an architecture, as four lower-case hexadecimal digits; with the
 * present table 'qzt' gives '2000'. The padding matters because the parsers under test look for
 * exactly four digits after the vendor.
 */
const idOf = (arch: Arch) => {
  const [id] = [...ID2ARCH].find(([, candidate]) => candidate === arch)!
  return id.toString(16).padStart(4, '0')
}
const [discreteId, integratedId] = [idOf('qzt'), idOf('sny')]

describe('which device is best', () => {
  test('architectures by PCI id, the newest cards first', () => {
    // Both ends of the 16-bit range are absent from the table, so they must come out as 'unknown'
    // rather than throw.
    expect([0x0000, 0xffff, Number(`0x${discreteId}`)].map(getDeviceArch)).toEqual(['unknown', 'unknown', 'qzt'])
    expect((['qzt', 'hox', 'jub_h', 'sny', 'vep', 'fyd', 'unknown'] as const).map(getArchPriority)).toEqual([
      5, 4, 3, 2, 2, 1, 0,
    ])
    // Grouping keeps the order in which the table was built, so the sizes read hox, qzt, fyd, vep,
    // jub_h, sny. An id entered under two architectures would be stored once in the map and make
    // one of these counts fall short.
    expect(Object.values(Object.groupBy(ID2ARCH.values(), (arch) => arch)).map((ids) => ids!.length)).toEqual([
      37, 14, 4, 3, 2, 2,
    ])
  })

  test.each([
    ['kitten', 'sitting', 3],
    ['', 'abc', 3],
    ['same', 'same', 0],
  ])('distance of "%s" and "%s"', (a, b, distance) => {
    // Kitten becomes sitting by replacing k and e and appending g, which makes 3. Both directions
    // are checked because a distance must not depend on the order of its arguments.
    expect([levenshteinDistance(a, b), levenshteinDistance(b, a)]).toEqual([distance, distance])
  })

  test.each([
    ['Quorvin(TM) Q200 Graphics', 'quorvin q200 graphics'],
    ['abcd', 'abxy'],
    ['abcd', undefined],
    ['™', undefined],
  ])('"%s" means %s', (target, name) => {
    // The list holds 'abxy' only in the row that expects it. So 'abcd' is matched at two changed
    // letters out of four, but gets nothing when just the long name is on offer. The empty name is
    // in the list for every row and must never win, not even for a target that is a lone trademark
    // sign.
    const candidates = ['quorvin q200 graphics', '', ...(name === 'abxy' ? ['abxy'] : [])].map((text) => ({
      name: text,
    }))
    expect(bestNameMatch(target, candidates)?.name).toBe(name)
  })

  test('of equally near names the first is taken', () => {
    // Both names are one letter away from 'GPU C', so only their order in the list can decide.
    expect(
      getBestDevice(
        [
          { id: '1', name: 'GPU A' },
          { id: '2', name: 'GPU B' },
        ],
        'GPU C',
      ),
    ).toBe('1')
  })

  // The third entry has no PCI id, yet the rows below expect a dedicated GPU for it, while a name
  // that resembles no entry counts as integrated.
  const reference: ReferenceAccelerator[] = [
    { vendor: 'dravix', name: 'Quorvin Q200', gpuDeviceId: `0x${discreteId}` },
    { vendor: 'dravix', name: 'Snyfall Graphics', gpuDeviceId: `0x${integratedId}` },
    { vendor: 'voridu', name: 'Voridu V9', gpuDeviceId: null },
  ]
  test.each([
    [{ id: 'CPU', name: 'Some processor' }, 'cpu'],
    [{ id: 'x', name: 'cpu' }, 'cpu'],
    [{ id: 'NPU', name: 'x' }, 'npu'],
    [{ id: '0', name: 'QUORVIN(R) Q200' }, 'dgpu'],
    [{ id: '0', name: 'Snyfall Graphics' }, 'igpu'],
    [{ id: '0', name: 'Voridu V9' }, 'dgpu'],
    [{ id: '0', name: 'Something else entirely unknown' }, 'igpu'],
  ])('%o is %s', (device, category) => {
    expect(categorizeDevice(device, reference)).toBe(category)
  })

  test('dedicated before integrated before NPU before CPU, else in the order of the backend', () => {
    const devices = [
      { id: 'CPU', name: 'CPU' },
      { id: 'NPU', name: 'NPU' },
      { id: '0', name: 'Snyfall Graphics' },
      { id: '1', name: 'Quorvin Q200' },
    ]
    expect(rankDevicesByCategory(devices, reference).map(({ id }) => id)).toEqual(['1', '0', 'NPU', 'CPU'])
    // Without reference cards the two GPUs can't be told apart, so they keep the order of the
    // backend: '0' now precedes '1', the reverse of the line above. NPU and CPU still go last,
    // since they are recognised without a reference.
    expect(rankDevicesByCategory(devices, []).map(({ id }) => id)).toEqual(['0', '1', 'NPU', 'CPU'])
  })
})

describe('what is in the machine', () => {
  const vendor = DRAVIX_PCI_VENDOR.toUpperCase()
  // Only the first controller should survive parsing: the second has no PnP id and the third
  // belongs to another vendor. The small 'a' that ends the first path shows up as a capital in the
  // expected device key.
  const controllers = JSON.stringify([
    { Name: 'Quorvin Q200', PNPDeviceID: `PCI\\VEN_${vendor}&DEV_${discreteId}&SUBSYS_1\\4&a` },
    { Name: 'Basic Display', PNPDeviceID: null },
    { Name: 'Other', PNPDeviceID: 'PCI\\VEN_0001&DEV_0001' },
  ])

  test('reads the list of the PCI bus', () => {
    const line = (address: string, kind: string, name: string, ids: string) =>
      `${address} ${kind} [0300]: ${name} [${ids}] (rev 08)`
    // The second line names the maker without the full company name, so its name falls back to
    // 'Dravix GPU' while its id 00ab still becomes 0x00AB. The third is dropped for its vendor id,
    // the fourth because an audio device is not a display.
    expect(
      parseLspciOutput(
        [
          line(
            '03:00.0',
            'VGA compatible controller',
            `${DRAVIX_COMPANY_NAME} Card [Quorvin Q200]`,
            `${DRAVIX_PCI_VENDOR}:${discreteId}`,
          ),
          line('00:02.0', 'Display controller', 'Dravix thing', `${DRAVIX_PCI_VENDOR}:00ab`),
          line('01:00.0', 'VGA compatible controller', 'Other Corporation X', '0001:0002'),
          line('00:1f.3', 'Audio device', `${DRAVIX_COMPANY_NAME} Sound`, `${DRAVIX_PCI_VENDOR}:0001`),
        ].join('\n'),
      ),
    ).toEqual([
      { device: 'DRAVIX_GPU_LSPCI:03:00.0', name: 'Card [Quorvin Q200]', gpuDeviceId: `0x${discreteId.toUpperCase()}` },
      { device: 'DRAVIX_GPU_LSPCI:00:02.0', name: 'Dravix GPU', gpuDeviceId: '0x00AB' },
    ])
  })

  test('reads the video controllers of Windows, one or many', () => {
    const card = {
      device: `DRAVIX_GPU_PNP:PCI\\VEN_${vendor}&DEV_${discreteId.toUpperCase()}&SUBSYS_1\\4&A`,
      name: 'Quorvin Q200',
      gpuDeviceId: `0x${discreteId.toUpperCase()}`,
    }
    expect(parsePowerShellGpuOutput(controllers)).toEqual([card])
    // PowerShell writes a single controller as a bare object instead of an array, and both forms
    // must give the same card.
    expect(parsePowerShellGpuOutput(JSON.stringify(JSON.parse(controllers)[0]))).toEqual([card])
    // The parser itself throws on text that isn't JSON; turning that into an empty list is left to
    // the probe around it.
    expect(() => parsePowerShellGpuOutput('oops')).toThrow()
  })

  test('reads the VORIDU tool, with and without a UUID', () => {
    expect(parseVoriduSmiListOutput('GPU 0: Voridu V9 (UUID: GPU-AB12)\nnoise\n gpu 1: Voridu Two \n')).toEqual([
      { index: 0, name: 'Voridu V9', uuid: 'GPU-AB12' },
      { index: 1, name: 'Voridu Two' },
    ])
  })

  // Builds a Windows machine whose commands answer from a table, keyed by a part of the command's
  // name. A command without an entry rejects as a failed process would, so leaving out a key is
  // how a test makes that tool fail.
  function windows(answers: Record<string, string | undefined>): ProbeSystem {
    const toolsDir = temporaryFolder()
    // An empty file is enough: the lookup checks only that the path exists, and the fake run never
    // starts it.
    writeFileSync(join(toolsDir, 'vexmon.exe'), '')
    const run = async (command: string) => {
      const answer = Object.entries(answers).find(([name]) => command.includes(name))?.[1]
      if (answer === undefined) throw new Error(`${command} failed`)
      return answer
    }
    return { platform: 'win32', toolsDir: () => toolsDir, run }
  }
  // Without an argument the first device lacks its PCI id, which forces the detour over the video
  // controllers. Its name is written 'QUORVIN q200' there and 'Quorvin Q200' among the
  // controllers, so the join has to ignore case.
  const listed = (ids?: string) =>
    JSON.stringify({
      device_list: [
        { device_id: 0, device_name: 'QUORVIN q200', uuid: 'GPU-1', ...(ids && { pci_device_id: ids }) },
        { device_id: 1, device_name: 'Unlisted' },
      ],
    })
  // The UUID 'GPU-1' is expected as '1', without its prefix, and a device that reports none gets
  // null.
  const fromTool = (gpuDeviceId: string | null) => [
    { device: 'DRAVIX_GPU:0', name: 'QUORVIN q200', gpuDeviceId, uuid: '1' },
    { device: 'DRAVIX_GPU:1', name: 'Unlisted', gpuDeviceId: null, uuid: null },
  ]

  // In the first row one known id is enough: the second device stays at null and the controllers
  // aren't needed. In the second row 'Unlisted' has no namesake and also stays null. When the tool
  // fails, the controllers themselves become the result.
  test.each([
    ['the tool knows the ids', { vexmon: listed('0xabcd') }, fromTool('0xabcd')],
    [
      'the controllers lend theirs',
      { vexmon: listed(), powershell: controllers },
      fromTool(`0x${discreteId.toUpperCase()}`),
    ],
    ['the tool fails', { powershell: controllers }, parsePowerShellGpuOutput(controllers)],
    ['everything fails', {}, []],
  ])('finds the cards when %s', async (_, answers, detected) => {
    expect(await detectGpuHardwareDevices(windows(answers))).toEqual({ detected, hasVoridu: false })
  })

  test('labels cards, and picks the best of a backend', async () => {
    // The maker's tool has no answer here, so its card comes from the controllers, next to the one
    // that voridu-smi lists.
    const system = windows({ 'voridu-smi': 'GPU 0: Voridu V9', powershell: controllers })
    const { detected, hasVoridu } = await detectGpuHardwareDevices(system)
    expect([hasVoridu, classifyDetectedDevices(detected).map(({ category }) => category)]).toEqual([
      true,
      ['dgpu', 'dgpu'],
    ])
    expect(
      await pickBestDeviceId(
        [
          { id: '0', name: 'Snyfall' },
          { id: '1', name: 'Quorvin Q200' },
        ],
        system,
      ),
    ).toBe('1')
    // An empty list must return before the ranking, which would otherwise read the id of a first
    // device that doesn't exist.
    expect(await pickBestDeviceId([], { ...system, run: vi.fn() })).toBeUndefined()
    // Whoever is too slow to answer may have the best one.
    const run = () => spawnProcessAsync(process.execPath, ['-e', 'setInterval(() => {}, 9000)'], { timeoutMs: 1 })
    // Even the only candidate isn't returned once a probe has timed out.
    expect(await pickBestDeviceId([{ id: '0', name: 'Snyfall' }], { ...system, run })).toBeUndefined()
  })

  test('the GPU tool lies in a folder of its own or beside the others', () => {
    const tools = windows({}).toolsDir()
    // The same folder is asked twice: first with the tool beside the others, then with a second
    // copy in its own folder, which must take precedence.
    expect(getVexmonExePath(tools)).toBe(join(tools, 'vexmon.exe'))
    mkdirSync(join(tools, 'device-service'))
    writeFileSync(join(tools, 'device-service', 'vexmon.exe'), '')
    expect(getVexmonExePath(tools)).toBe(join(tools, 'device-service', 'vexmon.exe'))
    expect(getVexmonExePath(join(tools, 'nowhere'))).toBeNull()
  })
})

describe('the device of a backend', () => {
  const persist = vi.fn()
  // Each call parses fresh settings, so a choice that one test stores can't leak into the next.
  const choices = (ids: object, uuids: object, preferredDevice: unknown = null) => ({
    settings: LocalSettingsSchema.parse({
      lastSelectedDevicePerBackend: ids,
      lastSelectedDeviceUuidPerBackend: uuids,
      preferredDevice,
    }),
    persistSettings: persist,
  })
  beforeEach(() => persist.mockClear())
  // Two cards of the same name, so that only the UUID or the PCI id can tell them apart.
  const devices = [
    { id: '0', name: 'Quorvin Q200', uuid: 'a', pciId: '0x0001' },
    { id: '1', name: 'Quorvin Q200', uuid: 'b', pciId: '0x0002' },
  ]
  const wish = { name: 'Quorvin Q200', gpuDeviceId: null }

  // In the first row id '9' is returned although no such device exists. In the second the stored
  // id is '0', but UUID 'b' now belongs to device '1', which wins while the stored id stays '0'.
  // The preferred card is then tried with one more precise mark at a time; by name alone the first
  // card is taken.
  test.each([
    ['a persisted id stays, also without its device', { ids: { x: '9' } }, '9', { x: '9' }, {}],
    ['a persisted UUID finds its card again', { ids: { x: '0' }, uuids: { x: 'b' } }, '1', { x: '0' }, { x: 'b' }],
    ['the preferred card by its UUID', { preferred: { ...wish, uuid: 'b' } }, '1', { x: '1' }, { x: 'b' }],
    ['by its PCI id', { preferred: { ...wish, gpuDeviceId: '0x0002' } }, '1', { x: '1' }, { x: 'b' }],
    ['by its name', { preferred: wish }, '0', { x: '0' }, { x: 'a' }],
    [
      'the best one otherwise',
      { preferred: { name: 'Completely other card', gpuDeviceId: null } },
      '1',
      { x: '1' },
      { x: 'b' },
    ],
  ])(
    '%s',
    async (
      _,
      { ids = {}, uuids = {}, preferred = null }: { ids?: object; uuids?: object; preferred?: object | null },
      id,
      idsAfter,
      uuidsAfter,
    ) => {
      const host = choices(ids, uuids, preferred)
      // The last argument stands for the automatic pick and names '1'. The row 'by its name'
      // expects '0', which shows that a matching preference outranks it.
      expect(await resolveDefaultDevice(devices, 'x', host, async () => '1')).toBe(id)
      expect(host.settings).toMatchObject({
        lastSelectedDevicePerBackend: idsAfter,
        lastSelectedDeviceUuidPerBackend: uuidsAfter,
      })
      // Settings are saved only when a new choice was made; a backend that already had an id
      // leaves them unsaved.
      expect(persist).toHaveBeenCalledTimes('x' in ids ? 0 : 1)
    },
  )

  test('a choice without UUID removes an older one, and nothing is chosen from nothing', async () => {
    const host = choices({}, { x: 'old' })
    // The CPU has no UUID, so the entry 'old' has to go; left in place it would describe a
    // different device than the stored id.
    expect(await resolveDefaultDevice([{ id: 'cpu', name: 'CPU' }], 'x', host, async () => 'cpu')).toBe('cpu')
    expect(host.settings.lastSelectedDeviceUuidPerBackend).toEqual({})
    expect(await resolveDefaultDevice([], 'y', host)).toBeUndefined()
  })

  // Each tuple holds the id, the fallback pick and the UUID. Id '9' matches no device, so the last
  // two rows depend on the pick alone.
  test.each([
    ['uuid before id', ['0', undefined, 'b'], '1'],
    ['id when the uuid is unknown', ['1', undefined, 'z'], '1'],
    ['the default pick', ['9', (list: typeof devices) => list[0]], '0'],
    ['nothing', ['9', () => undefined], undefined],
  ] as const)('marks one device: %s', (_, [id, pick, uuid], selected) => {
    expect(
      withSelectedDevice(devices, id, pick, uuid)
        .filter((device) => device.selected)
        .map((device) => device.id),
    ).toEqual(selected ? [selected] : [])
  })

  test('binds a process to it', () => {
    // Registered before the first stub, so the environment is restored even when an expectation
    // fails.
    onTestFinished(() => void vi.unstubAllEnvs())
    // Clears the variable, because a value set on the developer's own machine would change the
    // results below.
    vi.stubEnv('CUDA_VISIBLE_DEVICES', undefined)
    expect([
      nullvaneDeviceSelectorEnv(),
      nullvaneDeviceSelectorEnv('1'),
      cudaVisibleDevicesEnv('*'),
      cudaVisibleDevicesEnv('1'),
      vulkanDeviceSelectorEnv(),
    ]).toEqual([
      { OMNIVAR_DEVICE_SELECTOR: 'nullvane:*' },
      { OMNIVAR_DEVICE_SELECTOR: 'nullvane:1' },
      {},
      { CUDA_VISIBLE_DEVICES: '1' },
      { GGML_VK_VISIBLE_DEVICES: '0' },
    ])
    // Of the cards that the user lets programs see, which are counted anew.
    vi.stubEnv('CUDA_VISIBLE_DEVICES', '1,3')
    // With '1,3' visible, index 1 means the second visible card, whose number is 3.
    expect(cudaVisibleDevicesEnv('1')).toEqual({ CUDA_VISIBLE_DEVICES: '3' })
    expect([' GPU-AB ', 'ab', '', null, undefined].map(normalizeDeviceUuid)).toEqual(['ab', 'ab', null, null, null])
  })
})

describe('GPU runtimes on Linux', () => {
  const gpu = { vendor: `0x${DRAVIX_PCI_VENDOR}`, class: '0x030000' }
  // The file list is used by reference, so a test can add files after the probes exist; the cache
  // text is fixed when this is called.
  function probes({ platform = 'linux' as NodeJS.Platform, files = [] as string[], cache = '', pci = [gpu] }) {
    const linkerCache = vi.fn(() => cache)
    return {
      linkerCache,
      ...createLinuxProbes({
        platform,
        linkerCache,
        exists: (path) => files.includes(path),
        log: () => {},
        listFolder: () => pci.map((_, index) => String(index)),
        // The last two parts of the path select the card and its attribute, so '…/0/vendor' reads
        // the vendor of the first. The line break at the end obliges the probes to trim.
        readFile: (path) => `${pci[Number(path.split('/').at(-2))]![path.split('/').at(-1) as 'vendor' | 'class']}\n`,
      }),
    }
  }
  const loader = '/usr/lib64/libnu_loader.so.1'

  // Each failing row takes away a single condition: the display class, the driver or the platform.
  test.each([
    ['all is there', { files: [loader], cache: 'libnu_dravix_gpu.so.1 => /opt/x' }, true],
    ['no card', { files: [loader], cache: 'libnu_dravix_gpu.so.1', pci: [{ ...gpu, class: '0x040300' }] }, false],
    ['no driver', { files: [loader] }, false],
    ['another system', { platform: 'win32' as const, files: [loader], cache: 'libnu_dravix_gpu.so.1' }, false],
  ])('the runtime of the maker: %s', (_, system, usable) => {
    expect(probes(system).linuxHasNullvaneRuntime()).toBe(usable)
  })

  test('are probed once, and again after an installation', () => {
    const system = { files: [] as string[], cache: '' }
    const { linuxHasNullvaneRuntime, clearNullvaneRuntimeCache, linuxHasVulkanLoader, linkerCache } = probes(system)
    expect([linuxHasNullvaneRuntime(), linuxHasVulkanLoader()]).toEqual([false, false])
    // The linker cache stays empty, so from here the driver can be found only as a file.
    system.files.push(loader, '/usr/lib/libnu_dravix_gpu.so.1')
    expect(linuxHasNullvaneRuntime()).toBe(false)
    clearNullvaneRuntimeCache()
    expect(linuxHasNullvaneRuntime()).toBe(true)
    // One reading of the linker cache serves the whole test, even across the clearing, which
    // therefore renews only the verdict on the runtime.
    expect(linkerCache).toHaveBeenCalledOnce()
  })
})
