/*
 * Brings the making of images and videos into the window. One result view and one settings
 * component serve all three modes, told apart by the `mode` prop, and separate keys keep their
 * instances apart. On `start` the panel is made ready first, and then handed over with the other
 * stores.
 */
import '../assets/media.css'
import MaskEditorDialog from '../components/media/masks/MaskEditorDialog.vue'
import MediaToolCard from '../components/media/MediaToolCard.vue'
import SettingsWorkflow from '../components/media/settings/SettingsWorkflow.vue'
import english from '../i18n/media/en-US.json'
import { render3dThumbnail } from '../lib/media/model3d/render3dThumbnail.ts'
import { useArtifactRuns } from '../store/media/artifactRuns.ts'
import { useImageGenerationPresets } from '../store/media/imageGeneration.ts'
import { getMissingComfyuiBackendModels } from '../store/media/requirements.ts'
import WorkflowResult from '../views/media/WorkflowResult.vue'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  async start() {
    const panel = useImageGenerationPresets()
    // Awaited, because the loader fills `laterStores` only after `start` has settled: whoever
    // finds `imagePanel` there finds it initialized. If this rejects, the whole part counts as
    // failed and is loaded again at the next need.
    await panel.init()
    // The preset was chosen before this was there.
    panel.loadSettingsForActivePreset()
    return {
      imagePanel: panel,
      artifactRuns: useArtifactRuns(),
      mediaModels: { getMissingComfyuiBackendModels },
      models3d: { render3dThumbnail },
    }
  },
  views: {
    imageGen: { component: WorkflowResult, key: 'imageGen', props: { mode: 'imageGen' } },
    imageEdit: { component: WorkflowResult, key: 'imageEdit', props: { mode: 'imageEdit' } },
    video: { component: WorkflowResult, key: 'video', props: { mode: 'video' } },
  },
  settings: { imageGen: SettingsWorkflow, imageEdit: SettingsWorkflow, video: SettingsWorkflow },
  toolCards: { comfyUI: MediaToolCard, comfyUiImageEdit: MediaToolCard, media: MediaToolCard },
  places: { overlays: [MaskEditorDialog] },
}
