/** A developer's wish that media tools offer nothing but the instant workflows, which need no model. */
import { DUMMY_PRESETS } from '../../../common/lib/media/dummies/names.ts'
import { developerMode } from '../settings/debugSettings.ts'
import { useDeveloperSettings } from '../settings/developerSettings.ts'

export function dummyWorkflowsOnly(): boolean {
  return developerMode() && useDeveloperSettings().forceDummyMediaWorkflows
}

export function isDummyWorkflow(presetName: string): boolean {
  return Object.values(DUMMY_PRESETS).some((name) => name === presetName)
}
