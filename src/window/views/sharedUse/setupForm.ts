/**
 * What an administrator chooses for a Shared Use station. Nothing counts before "Done", which hands it to the set-up wizard.
 * Whoever changes an option of a template has a set-up of their own from there on, with the presets that the template left.
 */
import { computed, ref, shallowRef } from 'vue'
import {
  isPresetDisabledByList,
  normalizeSharedUseOptions,
  resolvedDisabledPresets,
  templateOptions,
} from '../../../common/lib/sharedUse/options.ts'
import { hashDemoPasscode } from '../../../common/lib/sharedUse/passcode.ts'
import type { SharedUseOptions, SharedUseTemplate } from '../../../common/types/settings.ts'
import type { SharedUsePresetEntry } from '../../../common/types/sharedUse.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../../store/errors.ts'
import { useSetupWizard } from '../../store/setup/setupWizard.ts'

/** Below it the safety filter lets most content through. */
const LOW_STRENGTH = 0.5

export function useSetupForm() {
  const wizard = useSetupWizard()
  const view = wizard.demoModeView
  const willBeEnabled = view.enabled || wizard.demoModeSetupEnabling

  const passcode = ref('')
  const confirmation = ref('')
  const resetText = ref(view.resetInSeconds === null ? '' : String(view.resetInSeconds))
  const options = ref<SharedUseOptions>({ ...view.options })
  const strengthText = ref(String(options.value.demoModeSafetyStrength))
  const presets = shallowRef<readonly SharedUsePresetEntry[]>([])
  const isHashing = ref(false)

  /* Templates and options */

  /** Only the names of the presets tell what a curated list hides: until they are there, the template has to stay. */
  let isCustomLater = false

  function asCustom(current: SharedUseOptions): SharedUseOptions {
    if (current.demoModeTemplate === 'custom') return current
    isCustomLater = current.demoModeDisabledPresets === null && presets.value.length === 0
    if (isCustomLater) return current
    const names = presets.value.map(({ name }) => name)
    const hidden = [...(current.demoModeDisabledPresets ?? []), ...resolvedDisabledPresets(current, names)]
    return { ...templateOptions('custom', current), demoModeDisabledPresets: [...new Set(hidden)] }
  }

  function selectTemplate(template: SharedUseTemplate): void {
    isCustomLater = false
    options.value = template === 'custom' ? asCustom(options.value) : templateOptions(template, options.value)
    strengthText.value = String(options.value.demoModeSafetyStrength)
  }

  function setOption<Key extends keyof SharedUseOptions>(key: Key, value: SharedUseOptions[Key]): void {
    options.value = normalizeSharedUseOptions({ ...asCustom(options.value), [key]: value })
  }

  function setPresetEnabled(name: string, enabled: boolean): void {
    const others = (asCustom(options.value).demoModeDisabledPresets ?? []).filter((other) => other !== name)
    setOption('demoModeDisabledPresets', enabled ? others : [...others, name])
  }

  async function loadPresets(): Promise<void> {
    try {
      presets.value = await hostApi.demoMode.listPresets()
      if (isCustomLater) options.value = asCustom(options.value)
    } catch (failure) {
      const userMessage = t('DEMO_MODE_PRESETS_LOAD_FAILED')
      useErrors().report(failure, {
        code: 'demo-mode/list-presets-failed',
        category: 'setup',
        surface: 'toast',
        userMessage,
      })
    }
  }

  /** While the safety filter is locked, pictures without one can't be made. */
  const lacksFilter = ({ hasSafetyNode }: SharedUsePresetEntry) => options.value.demoModeSafetyLocked && !hasSafetyNode

  /* What is typed */

  /** undefined: not a number that can be used. */
  const resetInSeconds = computed(() => {
    const text = resetText.value.trim()
    if (text === '') return null
    const seconds = Number(text)
    return Number.isSafeInteger(seconds) && seconds >= 1 ? seconds : undefined
  })

  /** With a decimal comma, too, as most languages write it. */
  function readStrength(text: string): number | undefined {
    const strength = text.trim() === '' ? NaN : Number(text.replace(',', '.'))
    return strength >= 0 && strength <= 1 ? strength : undefined
  }
  const strength = computed(() => readStrength(strengthText.value))

  function typeStrength(text: string): void {
    strengthText.value = text
    const typed = readStrength(text)
    if (typed !== undefined && typed !== options.value.demoModeSafetyStrength) {
      setOption('demoModeSafetyStrength', typed)
    }
  }

  const isStrengthInvalid = computed(() => options.value.demoModeSafetyLocked && strength.value === undefined)
  const isMismatch = computed(() => confirmation.value !== '' && confirmation.value !== passcode.value)
  const isPasscodeMissing = computed(() => willBeEnabled && !wizard.demoModeHasPasscode && passcode.value === '')
  const canSave = computed(
    () =>
      !isPasscodeMissing.value &&
      passcode.value === confirmation.value &&
      resetInSeconds.value !== undefined &&
      !isStrengthInvalid.value,
  )

  async function finish(): Promise<void> {
    const seconds = resetInSeconds.value
    if (!canSave.value || isHashing.value || seconds === undefined) return
    isHashing.value = true
    try {
      const passcodeHash = passcode.value === '' ? undefined : await hashDemoPasscode(passcode.value)
      wizard.applyDemoModeSetup({ passcodeHash, resetInSeconds: seconds, options: options.value })
    } finally {
      isHashing.value = false
    }
  }

  void loadPresets()
  return {
    passcode,
    confirmation,
    resetText,
    strengthText,
    options,
    presets,
    isHashing,
    resetInSeconds,
    isStrengthInvalid,
    isStrengthLow: computed(() => (strength.value ?? 1) < LOW_STRENGTH),
    isMismatch,
    isPasscodeMissing,
    canSave,
    lacksFilter,
    isPresetEnabled: (preset: SharedUsePresetEntry) =>
      !lacksFilter(preset) && !isPresetDisabledByList(options.value, preset.name),
    selectTemplate,
    setOption,
    setPresetEnabled,
    typeStrength,
    finish,
  }
}
