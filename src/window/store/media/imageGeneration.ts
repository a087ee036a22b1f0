/**
 * The one store behind the image, edit and video modes: what the next run is made with, the gallery, and the run that the
 * panel shows. Each has a file of its own beside this one.
 */
import { defineStore } from 'pinia'
import { setUpGallery } from './gallery.ts'
import { showGenerationActivity } from './generationActivity.ts'
import { setUpMaskEdits } from './maskEdits.ts'
import { setUpPanelRuns } from './panelRuns.ts'
import { setUpPanelSettings } from './panelSettings.ts'
import { setUpReferenceImage } from './referenceImage.ts'
import {
  ensureModelsAreAvailableFor,
  freeComfyMemory,
  formatRequirementsForDialog,
  getMissingModelsFor,
  validatePresetRequirementsFor,
} from './requirements.ts'
import { createRunArtifact } from './runArtifact.ts'

export const useImageGenerationPresets = defineStore('imageGenerationPresets', () => {
  const gallery = setUpGallery()
  const settings = setUpPanelSettings()
  const edits = setUpMaskEdits(settings)
  const runs = setUpPanelRuns({ gallery, settings, runArtifact, whenEditsStored: edits.whenStored })
  const { syncSelectedReferenceImage, showDemoPicture } = setUpReferenceImage(gallery, settings)
  const { activePreset } = settings.members
  showGenerationActivity(runs)
  let hydration: Promise<void> | undefined

  async function hydrate(): Promise<void> {
    // First: what is finished while the records are read isn't among them.
    runs.connect()
    // Both clear the same place of an older version, so one goes after the other.
    await gallery.hydrate()
    await settings.hydrate()
  }

  return {
    ...gallery.members,
    ...settings.members,
    ...runs.members,
    ...edits.members,
    syncSelectedReferenceImage,

    /** Once. */
    init: () => (hydration ??= hydrate()),

    loadSettingsForActivePreset(): void {
      settings.loadSettingsForActivePreset()
      syncSelectedReferenceImage()
      void showDemoPicture()
    },

    free: freeComfyMemory,
    getMissingModelsFor,
    ensureModelsAreAvailableFor,
    validatePresetRequirementsFor,
    formatRequirementsForDialog,
    getMissingModels: () => getMissingModelsFor(activePreset.value),
    ensureModelsAreAvailable: () => ensureModelsAreAvailableFor(activePreset.value),
    validatePresetRequirements: () => validatePresetRequirementsFor(activePreset.value),
  }
})

/** Runs of the panel, and of everybody else in the window who has media made. */
export const runArtifact = createRunArtifact(() => useImageGenerationPresets())
