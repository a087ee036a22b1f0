/** The chat tools that are described once and for all. Their bodies run in the main process, found by these names. */
import { QWEN3_TTS_LANGUAGES, QWEN3_TTS_SPEAKERS } from '../../../common/lib/speech/qwen3Voices.ts'
import type { ZmbxToolName } from '../../../common/types/message.ts'

/** JSON Schema. A type alias, so that it fits wherever any schema does. */
export type ObjectSchema = {
  type: 'object'
  /**
   * Each value is a schema itself, and may be a whole ObjectSchema again, as in the items of the
   * detections.
   */
  properties: Record<string, object>
  /**
   * These must be keys of properties. The type doesn't check that, so a field that is renamed
   * above has to be renamed here, too.
   */
  required: string[]
  /**
   * Fixed to false, so an argument that isn't listed in properties doesn't fit the schema.
   */
  additionalProperties: false
}

/** A tool as a model reads it. */
export interface ToolDescription {
  /**
   * Written for the model, not for the user: it stays English and doesn't pass through the
   * window's texts.
   */
  readonly description: string
  readonly inputSchema: ObjectSchema
}

/**
 * Without a second argument every field is optional. With {} alone it describes a tool that takes
 * no input, such as captureScreenshot.
 */
export function objectSchema(properties: Record<string, object>, required: string[] = []): ObjectSchema {
  return { type: 'object', properties, required, additionalProperties: false }
}

/**
 * Returns a new object each time, which a caller may spread and extend, as the speech tool does to
 * add minLength. The media tools build their fields with it as well.
 */
export const text = (description: string) => ({ type: 'string', description })
/**
 * A string that must be one of the values. The array goes into the schema as it is, not as a copy.
 */
const choice = (description: string, values: readonly string[]) => ({ ...text(description), enum: values })
/**
 * Both bounds belong to the range. The type is "number" unless "integer" is passed: a temperature
 * from 0 to 2 may be 0.7, while maxResults from 1 to 20 must be whole.
 */
const number = (description: string, minimum: number, maximum: number, type = 'number') => ({
  type,
  description,
  minimum,
  maximum,
})
const yesNo = (description: string) => ({ type: 'boolean', description })

/**
 * The order here is the order in which zmbxTools offers these tools, after the media tools. It
 * spreads this object last, so an entry named like a media tool would replace the description made
 * from the workflows. "satisfies" checks the names and still keeps the exact keys in the type.
 * Some descriptions mention other tools by name, such as browseWeb, and a rename must reach those
 * sentences too. Boxes count in thousandths: left 250 and right 750 in a picture 2000 pixels wide
 * mean 500 and 1500.
 */
export const plainTools = {
  media: {
    description:
      'Creates or changes images, videos and 3D models. A specialist chooses the workflow and does every step, so describe the whole wish in one call.',
    inputSchema: objectSchema(
      {
        request: text(
          'The whole wish in plain language: subject, style, size, number, and what to do with an existing picture.',
        ),
      },
      ['request'],
    ),
  },
  visualizeObjectDetections: {
    description:
      'Marks objects that you found in the newest picture of the conversation with labelled boxes, and shows it to the user.',
    inputSchema: objectSchema(
      {
        detections: {
          type: 'array',
          minItems: 1,
          items: objectSchema(
            {
              label: text('What the box holds.'),
              box: {
                type: 'array',
                description: 'Left, top, right, bottom, in thousandths of the width and height of the picture.',
                items: { type: 'number', minimum: 0, maximum: 1000 },
                minItems: 4,
                maxItems: 4,
              },
            },
            ['label', 'box'],
          ),
        },
      },
      ['detections'],
    ),
  },
  captureScreenshot: {
    description: 'Shows you the window that the user chose to share, as it looks now.',
    inputSchema: objectSchema({}),
  },
  searchWeb: {
    description: 'Searches the web. Read promising results with browseWeb before you rely on them.',
    inputSchema: objectSchema(
      { query: text('What to search for.'), maxResults: number('How many results to list.', 1, 20, 'integer') },
      ['query'],
    ),
  },
  browseWeb: {
    description:
      'Opens a web page and reads its text and links. A text that ends with “…” goes on: scroll with interactWithWebPage to read the next part.',
    inputSchema: objectSchema({ url: text('The address of the page.') }, ['url']),
  },
  interactWithWebPage: {
    description: 'Uses the page that browseWeb opened: follows a link, scrolls, or goes back.',
    inputSchema: objectSchema(
      {
        action: choice('What to do.', ['click', 'scroll', 'back']),
        linkIndex: number('Which link of the page to click.', 0, 10_000, 'integer'),
        selector: text('The element to click or to scroll to, as a CSS selector.'),
      },
      ['action'],
    ),
  },
  screenshotWebPage: {
    description: 'Shows you the page that browseWeb opened, as a picture.',
    inputSchema: objectSchema({}),
  },
  synthesizeTextToSpeech: {
    description: 'Speaks a text into an audio file that the user can play.',
    inputSchema: objectSchema(
      {
        text: { ...text('The words to speak.'), minLength: 1 },
        language: choice('The language to speak.', QWEN3_TTS_LANGUAGES),
        speaker: choice(
          'A preset voice.',
          QWEN3_TTS_SPEAKERS.map(({ id }) => id),
        ),
        voiceName: text("One of the user's saved voices, by its name."),
        instruct: text('How to speak, or the description of a new voice.'),
        mode: choice('A preset voice, or one made from a description.', ['custom_voice', 'voice_design']),
        outputFileName: text('A name for the file.'),
        rememberAsDefault: yesNo('Only when the user asks to keep this voice.'),
      },
      ['text'],
    ),
  },
  transcribeAudio: {
    description: 'Writes down what is said in an audio file that the user attached.',
    inputSchema: objectSchema({ fileName: text('Which file, when there are several; else the newest one.') }),
  },
} satisfies Partial<Record<ZmbxToolName, ToolDescription>>

/**
 * The Record demands exactly these three names, so one left out or added is a type error. They are
 * handed to the stores beside zmbxTools, not within it, and so don't pass its canRunTool filter.
 * No field is required, which lets a model name only the settings that shall change; a field left
 * out is not the same as false. The three backends are written out in two of the tools, and a new
 * one has to be added to both.
 */
export const homeAgentTools: Record<
  'getHomeAgentSettings' | 'listHomeAgentModels' | 'configureHomeAgent',
  ToolDescription
> = {
  getHomeAgentSettings: {
    description: 'Reads the settings with which you are running.',
    inputSchema: objectSchema({}),
  },
  listHomeAgentModels: {
    description: 'Lists the language models, embedding models and devices that you could run with.',
    inputSchema: objectSchema({ backend: choice('Only of this backend.', ['llamaCPP', 'karvex', 'cloud']) }),
  },
  configureHomeAgent: {
    description:
      'Changes the settings with which you are running. The user is asked to confirm. Name only what shall change.',
    inputSchema: objectSchema({
      backend: choice('What runs the language model.', ['llamaCPP', 'karvex', 'cloud']),
      model: text('A language model of that backend, by its listed name.'),
      embeddingModel: text('An embedding model, by its listed name.'),
      deviceId: text('The device to run on, by its listed id.'),
      temperature: number('How freely answers vary.', 0, 2),
      maxTokens: number('The longest answer, in tokens.', 1, 32_768, 'integer'),
      contextSize: number('The context window, in tokens.', 512, 131_072, 'integer'),
      systemPrompt: text('The system prompt.'),
      zmbxToolsEnabled: yesNo('Whether the built-in tools are offered.'),
      mcpToolsEnabled: yesNo('Whether the tools of MCP servers are offered.'),
      metricsEnabled: yesNo('Whether answers show their speed.'),
      clearRagDocuments: yesNo('Removes all indexed documents.'),
    }),
  },
}
