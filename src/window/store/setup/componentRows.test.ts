/*
 * Checks the rules that turn a set-up state into component rows and into the list of what a commit
 * installs. Each case names only the fields that matter to it, and the rest comes from a neutral
 * default world. The first table compares a whole row as one line of text, the second the names
 * that need an installation, and the third the row of the partner's build, which shares its
 * service with the llama.cpp row.
 */
import { expect, test } from 'vitest'
import { perBackend } from '../../../common/lib/backends.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import { service } from '../../testing/services.ts'
import { backendRows, rowsNeedingInstall, type SetupWorld } from './componentRows.ts'
import { trevaneNimbrelRow } from './partnerRow.ts'

/**
 * Both modes start as studio, so ComfyUI needs no other build until a case changes one of them. No
 * installed versions are given either, so the version column can only be blank or "Not installed".
 * The collections are created anew on each call.
 */
function world(fields: Partial<SetupWorld> = {}): SetupWorld {
  return {
    services: [],
    storedMode: 'studio',
    pendingMode: 'studio',
    installSelection: new Set(),
    buildVariant: 'standard',
    trevaneSsdDetected: false,
    versions: perBackend(() => ({})),
    activities: new Map(),
    progress: new Map(),
    errorDetailsOf: () => null,
    ...fields,
  }
}

/** Switch, lock, dot, and the words of one row. */
function row(name: string, of: SetupWorld): string {
  // Empty and null parts drop out of the text, so a column has no fixed place: the same "Not
  // installed" can come from the status or from the version.
  const found = backendRows(of).find(({ serviceName }) => serviceName === name)
  if (!found) return 'not listed'
  const { enabled, toggleDisabled, state, statusText, versionDisplay, installProgressText } = found
  return [
    enabled ? 'on' : 'off',
    toggleDisabled ? 'locked' : 'free',
    state,
    statusText,
    versionDisplay,
    installProgressText,
  ]
    .filter(Boolean)
    .join(' | ')
}

/**
 * The status alone doesn't say which build's files are there, so a case that wants a ready build
 * has to set its artifact flag.
 */
const llama = (fields: Partial<ApiServiceInformation>) => [service('llamacpp-backend', fields)]
/**
 * Without the const assertion this would be a set of plain strings, which the typed selection
 * doesn't accept.
 */
const chosen = new Set(['llamacpp-backend', 'comfyui-backend', 'karvex-backend'] as const)
const comfyUi = service('comfyui-backend', { status: 'running' })

// Two cases show how the columns part ways. ComfyUI runs, but studio is stored and voridu pending,
// so its status counts as notInstalled: the dot is absent and the text asks for CUDA. With the
// partner's build in use, an installing llama.cpp service isn't credited to the standard row,
// which stays off, locked and "Not installed" without progress.
test.each<[string, string, Partial<SetupWorld>, string]>([
  ['the required service before anybody has reported', 'ai-backend', {}, 'on | locked | absent | Not installed'],
  ['a service that this version lacks', 'karvex-backend', {}, 'not listed'],
  [
    "the partner's image server without the partner's drive",
    'sdcpp-backend',
    { services: [service('sdcpp-backend')] },
    'not listed',
  ],
  [
    'a component that the chosen mode lacks',
    'karvex-backend',
    { services: [service('karvex-backend', { status: 'stopped' })], installSelection: chosen, pendingMode: 'voridu' },
    'on | locked | ready | Installed',
  ],
  [
    'ComfyUI in the build of another mode',
    'comfyui-backend',
    { services: [comfyUi], installSelection: chosen, pendingMode: 'voridu' },
    'on | free | absent | Needs reinstall for CUDA',
  ],
  [
    'a step with a place among the others',
    'comfyui-backend',
    {
      services: [service('comfyui-backend', { status: 'installing', isSetUp: false })],
      progress: new Map([
        [
          'comfyui-backend',
          { serviceName: 'comfyui-backend', step: 'install comfyUI', status: 'executing', debugMessage: '' },
        ],
      ]),
    },
    'off | locked | busy | Installing | Not installed | Installing ComfyUI... (3/6)',
  ],
  [
    'a component that looks for its devices',
    'comfyui-backend',
    { services: [comfyUi], activities: new Map([['comfyui-backend', 'Looking...']]) },
    'off | locked | running | Running | Looking...',
  ],
  [
    'llama.cpp whose files are gone',
    'llamacpp-backend',
    { services: llama({}), installSelection: chosen },
    'on | free | absent | Running',
  ],
  [
    "llama.cpp while the partner's build is installed",
    'llamacpp-backend',
    { services: llama({ status: 'installing' }), installSelection: chosen, buildVariant: 'ssd-offload' },
    'off | locked | absent | Not installed | Not installed',
  ],
])('%s', (_, name, fields, expected) => {
  expect(row(name, world(fields))).toBe(expected)
})

// llama.cpp is judged by the files of the chosen build and not by its status: with the standard
// files ready but ssd-offload chosen, it still has to be installed. ComfyUI is due when voridu is
// stored and studio pending, although it runs.
test.each<[string, Partial<SetupWorld>, string[]]>([
  ['nothing is missing', { services: [comfyUi, ...llama({ llamaCppStandardArtifactReady: true })] }, []],
  ['files are gone although the service runs', { services: llama({}) }, ['llamacpp-backend']],
  [
    'the other build is chosen',
    { services: llama({ llamaCppStandardArtifactReady: true }), buildVariant: 'ssd-offload' },
    ['llamacpp-backend'],
  ],
  ['ComfyUI needs the build of another mode', { services: [comfyUi], storedMode: 'voridu' }, ['comfyui-backend']],
  [
    'what failed is switched off',
    { services: [service('comfyui-backend', { status: 'failed' })], installSelection: new Set() },
    [],
  ],
  [
    'the chosen mode lacks it',
    { services: [service('karvex-backend', { status: 'notInstalled' })], pendingMode: 'voridu', storedMode: 'voridu' },
    [],
  ],
])('what a commit installs when %s', (_, fields, expected) => {
  // The case's fields come last, so that the one about a switched-off failure can replace the full
  // selection with an empty one.
  const of = world({ installSelection: chosen, ...fields })
  // The same world goes in twice because the llama.cpp decision reads the world's selection and
  // build, not the row, whose switch is off while the other build is chosen.
  const names = rowsNeedingInstall(backendRows(of), of).map(({ serviceName }) => serviceName)
  // The required service is enabled and no case reports it, so it counts as notInstalled and would
  // appear in each result.
  expect(names.filter((name) => name !== 'ai-backend')).toEqual(expected)
})

// In the first case the standard build is chosen, so the starting status must not make the
// partner's row look busy: it says "Installed" and isn't installing.
test.each<[string, Partial<SetupWorld>, object]>([
  [
    'the other build works',
    { services: llama({ status: 'starting', llamaCppTrevaneArtifactReady: true }) },
    { enabled: false, isInstalling: false, state: 'absent', statusText: 'Installed' },
  ],
  [
    'it is in use',
    { services: llama({ llamaCppTrevaneArtifactReady: true }), buildVariant: 'ssd-offload' },
    { enabled: true, state: 'running', statusText: 'Running' },
  ],
  [
    'it is missing',
    { services: llama({}), buildVariant: 'ssd-offload' },
    { state: 'absent', statusText: 'Not installed', versionDisplay: 'Not installed' },
  ],
])("the partner's build when %s", (_, fields, expected) => {
  // The drive is set after the case's fields, so no case can lose it. Only the listed fields are
  // compared.
  expect(trevaneNimbrelRow(world({ ...fields, trevaneSsdDetected: true }))).toMatchObject(expected)
})
