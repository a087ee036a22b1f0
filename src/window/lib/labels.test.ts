/*
 * Checks the names and colours of backend states, the names of modes, and the message keys made
 * from preset labels.
 */
import { expect, test } from 'vitest'
import { getTranslationLabel, mapModeToLabel, mapStatusToColor, mapToDisplayStatus } from './labels.ts'

test('labels', () => {
  expect([mapToDisplayStatus('stopped'), mapStatusToColor('installationFailed')]).toEqual([
    'Installed',
    'var(--state-failed)',
  ])
  // A state without an entry shows its own name and the colour for "other".
  expect([mapToDisplayStatus('uninitializedStatus'), mapStatusToColor('uninitializedStatus')]).toEqual([
    'uninitializedStatus',
    'var(--state-other)',
  ])
  expect([mapModeToLabel('agent'), mapModeToLabel('imageEdit')]).toEqual(['Agent', 'Image Edit'])
  // " - " becomes one underscore, not three.
  expect(getTranslationLabel('SETTINGS_IMAGE_COMFY_', 'Canny - High Threshold')).toBe(
    'SETTINGS_IMAGE_COMFY_CANNY_HIGH_THRESHOLD',
  )
})
