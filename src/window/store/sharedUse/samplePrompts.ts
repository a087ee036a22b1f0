/** The prompts that a Shared Use station offers, and the only ones that it sends while its prompt box is locked. */
import type { ModeType } from '../../../common/types/preset.ts'
import type { SamplePrompt } from '../../../common/types/sharedUse.ts'
import { presetText } from '../../lib/presets/texts.ts'

/** What a product mode without a profile of its own offers. */
export const FALLBACK_SAMPLE_PROMPTS: readonly SamplePrompt[] = [
  {
    title: 'Prompt Example',
    description: 'Ask a science question and get an answer:',
    prompt: 'Why does water expand when it freezes?',
    mode: 'chat',
  },
  {
    title: 'Image Generation Example',
    description: 'Create a fantastic image from a detailed prompt:',
    prompt:
      'A close-up photo of a hummingbird hovering to get nectar from a red rose with drops of dew. ' +
      'Iridescent blue and green feathers, wings a blur. Depth of field. High Dynamic Range.',
    mode: 'imageGen',
  },
  {
    title: 'Image Editing Example',
    description: 'Edit a photo by describing what to change. An image is already given:',
    prompt: 'Remove people from the background',
    mode: 'imageEdit',
  },
  {
    title: 'Sketch to Photo Example',
    description: 'Turn a sketch into a photo by describing the scene:',
    prompt: 'Photo of a modern apartment building, tropical resort, sunset view',
    mode: 'imageEdit',
    presetName: 'Sketch to Photo',
  },
  {
    title: 'Video Generation Example',
    description: 'Create a short video from a text description.',
    prompt: 'A golden retriever running through a field of sunflowers on a sunny day',
    mode: 'video',
  },
]

/** A prompt for pictures and videos stays as it is: not every model that makes them knows other languages. */
export function inUsersLanguage(sample: SamplePrompt): SamplePrompt {
  const prompt = sample.mode === 'chat' ? presetText(sample.prompt) : sample.prompt
  return { ...sample, title: presetText(sample.title), description: presetText(sample.description), prompt }
}

/** The preset's own sample, else the general one of the mode. */
export function sampleFor(
  samples: readonly SamplePrompt[],
  mode: ModeType,
  presetName?: string,
): SamplePrompt | undefined {
  const ofMode = samples.filter((sample) => sample.mode === mode)
  const ofPreset = presetName === undefined ? undefined : ofMode.find((sample) => sample.presetName === presetName)
  return ofPreset ?? ofMode.find((sample) => sample.presetName === undefined)
}

export function isSamplePrompt(samples: readonly SamplePrompt[], mode: ModeType, text: string): boolean {
  const wanted = text.trim()
  return wanted !== '' && samples.some((sample) => sample.mode === mode && sample.prompt.trim() === wanted)
}
