/** What can be set about the launch of the three engines that have settings, and what counts as a valid version of each. */
import type { BackendServiceName } from '../../../../common/types/services.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'
import type { useBackendServices } from '../../../store/backendServices.ts'

export type TunableBackend = Extract<BackendServiceName, 'comfyui-backend' | 'llamacpp-backend' | 'karvex-backend'>

interface LaunchForm {
  version: string
  releaseTag: string
  /** The command line's; only ComfyUI and llama.cpp have one. */
  parameters: string
  /** Only the model server has it: it keeps what it has read in 4 bits a value. */
  kvCacheU4: boolean
}

interface VersionRule {
  /**
   * Has to be anchored at both ends: checkForm merely tests for a match, and without the anchors
   * "xb6048y" would pass for llama.cpp.
   */
  pattern: RegExp
  message: MessageKey
  hint: MessageKey
  placeholder: string
}

/**
 * The keys also decide what isTunable accepts, so a backend with an entry here counts as tunable.
 */
export const VERSION_RULES: Record<TunableBackend, VersionRule> = {
  'comfyui-backend': {
    pattern: /^([0-9a-f]{7,40}|v\d+\.\d+\.\d+)$/,
    message: 'BACKEND_VERSION_INVALID_COMFYUI',
    hint: 'BACKEND_VERSION_DESCRIPTION_COMFYUI',
    // A getter, so that the text is looked up on each read and not once while the module loads.
    get placeholder() {
      return t('BACKEND_VERSION_EXAMPLE_COMFYUI')
    },
  },
  'llamacpp-backend': {
    pattern: /^b\d+$/,
    message: 'BACKEND_VERSION_INVALID_LLAMACPP',
    hint: 'BACKEND_VERSION_DESCRIPTION_LLAMACPP',
    placeholder: 'b6048',
  },
  'karvex-backend': {
    pattern: /^\d+\.\d+\.\d+(\.\d+)?$/,
    message: 'BACKEND_VERSION_INVALID_KARVEX',
    hint: 'BACKEND_VERSION_DESCRIPTION_KARVEX',
    placeholder: '2026.1.0',
  },
}

export function isTunable(backend: BackendServiceName): backend is TunableBackend {
  return backend in VERSION_RULES
}

type Backends = ReturnType<typeof useBackendServices>

export function readForm(backend: TunableBackend, backends: Backends): LaunchForm {
  const { uiOverride, installed, target } = backends.versionState[backend]
  // One source supplies both fields: a user's pick without a tag gives an empty tag, even if the
  // installed version has one.
  const { version = '', releaseTag = '' } = uiOverride ?? installed ?? target ?? {}
  // The model server gets llama.cpp's line here as well, but applyForm doesn't write it back for
  // that backend.
  const parameters =
    backend === 'comfyui-backend'
      ? backends.effectiveComfyUiParameters
      : (backends.llamaCppParameters ?? backends.llamaCppDefaultParameters)
  return { version, releaseTag, parameters, kvCacheU4: backends.karvexKvCacheU4 }
}

/**
 * Gives a message for each field that is wrong; an object without keys means that the form can be
 * saved. Nothing is trimmed, so " b6048" is refused.
 */
export function checkForm(
  backend: TunableBackend,
  { version, releaseTag }: LaunchForm,
): { version?: string; releaseTag?: string } {
  const { pattern, message } = VERSION_RULES[backend]
  // The question mark lets an empty tag pass, as the tag is optional.
  const isTagValid = backend !== 'karvex-backend' || /^([0-9a-f]{6,40})?$/.test(releaseTag)
  // Spreading false adds no key, so a valid field is absent rather than undefined.
  return {
    ...(!pattern.test(version) && { version: t(message) }),
    ...(!isTagValid && { releaseTag: t('BACKEND_RELEASE_TAG_INVALID') }),
  }
}

/** The version becomes the user's pick on every save. Parameters like the default follow later changes of the default. */
export function applyForm(
  backend: TunableBackend,
  { version, releaseTag, parameters, kvCacheU4 }: LaunchForm,
  backends: Backends,
): void {
  // Replaces the whole pick, so that an earlier tag doesn't outlive an emptied field. An empty tag
  // is left out, not stored as "".
  backends.versionState[backend].uiOverride = { version, ...(releaseTag && { releaseTag }) }
  // Null stands for "use the default". The comparison is exact: with the default "--fast", a typed
  // "--fast " is stored as the user's own.
  const own = (defaults: string) => (parameters === '' || parameters === defaults ? null : parameters)
  if (backend === 'comfyui-backend') backends.comfyUiParameters = own(backends.comfyUiDefaultParameters)
  else if (backend === 'llamacpp-backend') backends.llamaCppParameters = own(backends.llamaCppDefaultParameters)
  else backends.karvexKvCacheU4 = kvCacheU4
}

/**
 * Parameters of the user's own count even when no version was picked.
 */
export function hasOverride(backend: TunableBackend, backends: Backends): boolean {
  return (
    backends.versionState[backend].uiOverride !== undefined ||
    (backend === 'comfyui-backend' && backends.comfyUiParameters !== null) ||
    (backend === 'llamacpp-backend' && backends.llamaCppParameters !== null)
  )
}

/**
 * Afterwards hasOverride is false, and readForm shows the installed version, or the target where
 * none is installed, with the default parameters.
 */
export function clearOverride(backend: TunableBackend, backends: Backends): void {
  backends.versionState[backend].uiOverride = undefined
  if (backend === 'comfyui-backend') backends.comfyUiParameters = null
  if (backend === 'llamacpp-backend') backends.llamaCppParameters = null
}
