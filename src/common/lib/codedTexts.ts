/**
 * What the main process says to people: a code with values. Its English stands here and travels beside the code, for logs,
 * models and channels; the window says it in the user's language (window/lib/codedTexts.ts).
 */
import type { CodedText } from './codedTextOf.ts'
import { fillTemplate } from './fillTemplate.ts'

export { codedTextOf, type CodedText } from './codedTextOf.ts'

/**
 * Each key is a code, and each name in braces is a slot that inEnglish fills from the value of the
 * same name. The type of the values isn't tied to the template: a slot that is renamed here has to
 * be renamed by hand wherever its code is used, and the compiler won't point there. A slot such as
 * {reason} can take a plain string or a whole text with its own code. Without "as const" the keys
 * would still be checked, but the sentences would be typed as mere strings.
 */
export const ENGLISH = {
  /* an answer that fails */
  'answer/none': 'The model ended without an answer. Try again, or ask in other words.',
  'answer/only-thoughts':
    'The model was still thinking when it ran out of tokens. Raise “Max tokens” in the settings, or switch “Thinking” off.',
  'answer/broken-off': 'The server ended the answer before it was complete.',
  'answer/app-closed': 'Zembrix was closed.',
  'answer/connection-lost': 'The connection to the server was lost before the answer was complete.',
  'answer/server-ended':
    "The model's server ended before it answered. Ask again to load the model anew. If it ends again, reduce the context size or choose a smaller model.",
  'answer/endless': 'The answer was stopped: the server kept on writing far beyond the allowed length.',
  'answer/repeats': 'The model only repeated itself, so the answer ends here.',
  'answer/stalled':
    'The model ended its turn without an answer and without running a tool, and did not pick the task back up when asked to continue. Send a message to carry on.',
  'answer/web-page': "The server answered with a web page instead of a model's answer. Check its address.",
  'answer/no-stream': 'The server did not stream its answer, so it could not be read.',
  'answer/unreadable': "The server sent something that can't be read as an answer.",
  'answer/format': "The model's answer became garbled halfway, and the rest could not be read. Ask again.",
  'answer/too-long':
    'The conversation has {needed} tokens and the model takes {size}. Raise the context size in the settings, or start a new chat.',
  'answer/tools-too-long':
    'The tools of “{server}” alone have about {needed} tokens, and the model takes {size}. Stop this MCP server, or raise the context size in the settings.',
  'answer/too-long-there':
    'The conversation has {needed} tokens and the model takes {size}. Choose a model that takes more, or start a new chat.',
  'answer/no-eyes': 'This model can’t see images. Choose one that can, or remove the image.',
  'answer/no-tools': 'This model can’t use tools, and an agent can’t work without them. Choose one that can.',
  'answer/history-refused':
    'This model can’t go on with this conversation: it refuses what other models wrote in it. Start a new chat with it.',
  'answer/key-unfit': "The stored API key contains characters that can't be part of a key. Enter it again.",

  /* servers that can't be used */
  'server/http': 'The server answered with HTTP {status}.',
  'server/http-words': 'The server answered with HTTP {status}: {words}',
  'server/unreachable': "{server} can't be reached ({reason}).",
  'server/redirects': '{server} redirects to another address, which is not followed. Check its address.',
  'server/address-refused': 'upstream not allowed',
  'server/core-stopped': 'ZMBX Backend not running',
  'hub/status': '{server} answered with status {status}',
  'hub/sign-in': '{server} answered with a web page. Does your network ask for a sign-in?',

  /* models that don't load */
  'model/no-server': '{server} is not installed. Install it in Zembrix Setup and try again.',
  'model/no-memory':
    'Model failed to load: not enough memory to run "{model}" with a context size of {size}. Try reducing the context size and load the model again.',
  'model/no-memory-to-read':
    'Model failed to load: not enough memory to run "{model}". Close other programs, or choose a smaller embedding model.',
  'model/exit':
    'Model failed to load: the server for "{model}" exited unexpectedly (code {code}). This is often caused by running out of memory — try reducing the context size and load the model again.',
  'model/exit-of-reader':
    'Model failed to load: the server for "{model}" exited unexpectedly (code {code}). This is often caused by running out of memory — close other programs, or choose a smaller embedding model.',
  'model/damaged':
    'Model failed to load: the file of "{model}" is damaged or incomplete. Delete the model and download it again.',
  'model/unknown-kind':
    'Model failed to load: this version of llama.cpp doesn\'t know models like "{model}". Update llama.cpp and try again.',
  'model/parameter-refused':
    'Model failed to load: llama.cpp doesn\'t take the startup parameter "{parameter}". Remove it in the settings and load the model again.',
  'model/no-library':
    'Model failed to load: Windows lacks a library that the server for "{model}" needs. Install the Microsoft Visual C++ Redistributable (x64) and load the model again.',
  'model/with-output': '{reason}\n\nLast output from llama-server:\n{output}',
  'program/no-library':
    'Windows lacks a library that this component needs. Install the Microsoft Visual C++ Redistributable (x64) and try again.',
  'program/blocked':
    'Windows blocked part of this component from running. On Windows 11 this is usually ' +
    'Smart App Control. Turn it off under Windows Security → App & browser control → Smart App Control, then try this step again.',

  /* voices, and what is said */
  'speech/no-memory': 'This computer ran out of memory. Close other programs, then try again.',
  'speech/memory-for-voice':
    'This voice needs {needed} GB of memory, and {free} GB are free. Close other programs, then try again.',
  'speech/engine-incomplete':
    'The speech engine is not installed completely ({reason}). Reinstall it in Zembrix Setup.',
  'speech/no-model': "The model for this isn't on this computer yet. Download it, then try again.",
  'speech/lost': 'The voice got lost in this text. Try again, or with other words.',
  'speech/no-text': 'There is nothing to speak in this text.',
  'speech/no-recording': "The recording of this voice isn't there any more. Save the voice again to make a new one.",
  'speech/unreadable': 'This file has no sound that can be read. Save it as MP3, M4A or WAV, then try again.',

  /* components that can't be installed */
  'install/no-connection':
    'Something that this component needs could not be downloaded. Check your internet connection, then try again.',
  'install/disk-full': 'The disk is full. Free some space, then try again.',
  'install/no-memory': 'This computer ran out of memory. Close other programs, then try again.',
  'install/no-right':
    "Zembrix can't write to a folder that this component needs. Close programs that use the folder, or give your account the right to change it, then try again.",
  'install/damaged':
    "A download arrived damaged, or isn't the file that was asked for. Try again. If that doesn't help, try another network.",
  'install/gone':
    "The server doesn't have a file that this component needs. Install the newest version of Zembrix, then try again.",
  'install/refused':
    'The server refuses a download that this component needs. Your network may be the reason: try another one, or ask whoever runs it.',
  'install/overloaded': "The server can't answer at the moment. Try again in a few minutes.",
  'install/proxy':
    "Your network's proxy doesn't let Zembrix through. Check its address, name and password in your system's settings, then try again.",
  'install/certificate':
    "This computer doesn't trust the certificate that it gets from the network. Check the date and the time, sign in to the network if it asks for that, or have its certificate installed. Then try again.",
  'install/no-build':
    "A package that this component needs doesn't exist for this computer. A newer version of Zembrix may bring one.",
  'install/no-program': '{program} was not found on this computer. Install it, then try again.',

  /* pictures, videos and 3D models */
  'media/wrong-model':
    "The selected model doesn't match this workflow (mismatched weights while loading). Pick a model that fits the preset, or choose a different preset.",
  'media/damaged-model': '“{file}” is damaged. Delete it in Models and download it again.',
  'media/partly-refused': 'ComfyUI leaves a part of the workflow out: {reason}',
  'media/no-memory': 'Ran out of memory while generating. Try a smaller resolution or batch size.',
  'media/no-file': 'A required model or file could not be found. Make sure the needed models are downloaded.',
  'media/models-unavailable': 'Required models are unavailable: {reason}',
  'media/no-node': 'Failed to install custom node: {name}. {reason}',
  'media/no-package': 'Failed to install Python package: {name}. {reason}',
  'media/workflow-failed': 'The workflow failed during execution.',
  'media/no-result': 'The workflow finished without a result.',
  'media/dropped': 'ComfyUI has dropped the workflow. Generate again.',
  'media/stalled': 'Generation stalled (no progress for 5 minutes)',
  'media/stopped': 'The ComfyUI backend stopped unexpectedly.',
  'media/not-running': 'ComfyUI is not running',
  'media/not-ready': 'ComfyUI backend did not reach running state',
  'media/no-connection': 'Could not open the ComfyUI progress websocket: {reason}',
  'media/connection-lost': 'The ComfyUI websocket closed unexpectedly (code {reason}).',
  'media/no-image-server': 'Failed to start {server}: {reason}',
  'media/inputs-missing': 'Missing required image inputs: {names}',

  /* the Home Agent's channels */
  'channel/no-token': 'No saved token',
  'channel/no-bot-token': 'No saved bot token',
  'channel/no-telegram-message': 'No messages received yet. Send any message to your bot, then try again.',
  'channel/no-slack-message': 'No DM received yet. DM your Slack bot, then click Detect.',
  'channel/bad-token': 'Invalid bot token. Copy it again from BotFather. (token length: {length})',
  'channel/telegram-refused': 'Telegram error: {reason} (token length: {length})',
  'channel/slack-refused': 'Slack auth.test failed: {reason}',
  'channel/slack-socket-off':
    "Slack's Socket Mode is off for this app, so the Home Agent receives nothing. Switch it on in the app's settings at Slack, then send a test message in the Home Agent's setup.",
  'channel/slack-app-refused': "Slack refuses the app-level token ({reason}). Copy it again in the Home Agent's setup.",
  'channel/file-too-large': 'That file is too large: I can read up to {size}.',
  'channel/file-not-read': 'That file could not be read. Send it again.',
  'channel/kind-not-read': "I can't read that kind of message. Send text, an image, a voice message or a document.",

  /* files */
  'file/disk-full': 'The disk is full.',
  'file/gone': 'The file no longer exists.',
  'file/in-use': 'Another program is using the file.',
  'file/no-right': "Zembrix isn't allowed to write there.",
  'file/out-of-reach': "The folder can't be reached. If it lies on another drive, connect that drive.",
  'picture/foreign-format': 'HEIC and TIFF images can’t be read here. Save the image as a JPEG and attach that.',
  'picture/damaged': 'The image is damaged, incomplete or too large to be opened.',
  'changes/not-saved': 'Your latest changes could not be saved in {folder}. {reason}',
  'settings/not-saved': 'Your settings could not be saved in {folder}. {reason}',
  'settings/unusable': "Some settings in {file} can't be used and have their defaults: {names}.",
  'settings/unreadable': "The settings in {path} can't be read, so Zembrix starts without them.",
  'settings/kept': '{reason} The file was kept as {copy}.',
  'models/folders-unreadable':
    "The file with your model folders can't be read, so the standard folders are used: {path}",
  'preferences/unreadable': "Your preferences can't be read, so the defaults are used. Their file is kept: {path}",
  'conversation/unreadable': "One conversation can't be read. Its file is kept: {path}",
  'conversations/unreadable': "{count} conversations can't be read. Their files are kept in {folder}",
  'tasks/unreadable': "The saved agents can't be read, and none can be saved. Mend or remove this file: {path}",
  'session/unreadable': "One agent session can't be read. Its file is kept: {path}",
  'media/unreadable': "One entry of the gallery can't be read. Its file is kept: {path}",
  'media/many-unreadable': "{count} entries of the gallery can't be read. Their files are kept in {folder}",
  'sessions/unreadable': "{count} agent sessions can't be read. Their files are kept in {folder}",

  /* MCP servers */
  'mcp/no-program': 'The program “{program}” was not found on this computer. Check its name, or install it.',
  'mcp/ended': 'The server has ended with code {code}',
  'mcp/ended-early': 'The server has ended by itself, without an error',
  'mcp/ended-words': 'The server has ended with code {code}: {words}',
  'mcp/late': 'It did not answer within a minute.',
  'mcp/missing': '“{server}” did not start, so the agent works without it: {reason}',
  'mcp/tool-refused': 'The model can’t use the tool “{tool}” of “{server}”, so it works without it.',
  'mcp/forgotten': 'The server no longer knows this connection. Start it again.',

  /* games */
  'game/no-folder': 'Not a game folder: {path}',
  'game/no-page': 'This game has no playable file yet.',

  /* what agents remember */
  'memory/none': 'Nothing is remembered yet.',
  'memory/general': 'In general:',
  'memory/user': 'About you:',
  'memory/project': 'This project:',
  'memory/no-skills': 'No procedures have been written down yet.',
  'memory/tidy': 'Memory is tidy.',
  'memory/kept': 'Some notes could not be tidied up and stay as they were.',
  'memory/indexed': 'Past sessions can be searched now.',

  /* documents, and a station's locks */
  'documents/not-searched': 'Your documents could not be searched, so the answer does without them. {reason}',
  'documents/nothing-found':
    'Nothing in your documents matches this question, so the answer does without them. Try words that appear in them.',
  'station/no-way-out': 'Clicking this feature is disabled during demo.',

  /* what is going on */
  'doing/load-model': 'Loading {model}…',
  'doing/reload-model': 'Reloading chat model…',
  'doing/load-voice': 'Loading voice model…',
  'doing/speak': 'Generating audio file…',
  'doing/transcribe': 'Transcribing audio…',
  'doing/search-web': 'Searching the web…',
  'doing/browse': 'Browsing the web…',
  'doing/capture-page': 'Capturing web page...',
  'doing/create-media': 'Creating media…',
  'doing/generate-image': 'Generating image…',
  'doing/edit-image': 'Editing image…',
  'doing/run-tool': 'Running {tool}…',
  'doing/tool-progress': '{tool}: {progress}',
  'doing/start-server': 'Starting {server}…',
  'doing/read-documents': 'Reading documents: {read} of {total} passages…',
  'doing/read-prompt': 'Processing prompt… {percent} %',
  'doing/remember': 'Noting what to remember…',
  'doing/screenshot': 'Capturing screenshot…',
  'doing/wait-for-provider': "The provider isn't accepting more requests right now. Waiting until {time}…",
} as const

/**
 * Derived from the table, so a new entry is a valid code at once and a removed one breaks the
 * build wherever it is still written out. codedTextOf.ts takes this with "import type", which is
 * erased: the two files refer to each other without a cycle at run time, and whoever imports only
 * codedTextOf.ts doesn't load the English sentences.
 */
export type TextCode = keyof typeof ENGLISH

/** An error whose message is the English of its text. */
export class CodedError extends Error {
  /**
   * codedTextOf looks for a field of exactly this name on whatever was thrown, and not for this
   * class. Under another name the code would no longer be found, and only the English message
   * would be left.
   */
  readonly coded: CodedText

  /**
   * The options go on to Error unchanged, so a caller can pass the failure beneath as "cause" and
   * keep its stack for the log without putting its words into the message.
   */
  constructor(coded: CodedText, options?: ErrorOptions) {
    // The message is worked out here once and stays as it is. It has to be built from the
    // parameter, because "this" can't be used before super has returned.
    super(inEnglish(coded), options)
    // Kept as the object that was passed in, with nested texts still nested, so that a reader can
    // put the inner ones into another language too. Whoever changes its values afterwards leaves
    // the message behind, which was filled in before.
    this.coded = coded
  }
}

/**
 * Makes the error and returns it, so the caller has to throw it or reject with it. For example,
 * failure('server/http', { status: 404 }) has the message "The server answered with HTTP 404." and
 * carries { code: 'server/http', values: { status: 404 } } as its coded field.
 */
export function failure(code: TextCode, values?: CodedText['values'], options?: ErrorOptions): CodedError {
  // Spreading undefined adds nothing, so a text without values has no "values" key at all, instead
  // of one that holds undefined. An empty object counts as given and is kept.
  return new CodedError({ code, ...(values && { values }) }, options)
}

/**
 * Fills the sentence of a code with its values, after turning each value that is a text itself
 * into English by calling itself. The depth is that of the nesting, so a text must not contain
 * itself. Only the type ensures that the code is in the table; there is no lookup for an unknown
 * one. Values that are left out count as none, which suits the sentences without slots.
 */
export function inEnglish({ code, values = {} }: CodedText): string {
  // Strings and numbers pass as they are; the one object that the type allows is a nested text.
  // Take 'mcp/missing' with the server "files" and the reason { code: 'mcp/ended', values: { code:
  // 1 } }. The reason becomes "The server has ended with code 1" first, and that string then goes
  // into the slot {reason} of the outer sentence. The inner "code: 1" is an ordinary value for the
  // slot {code}, and has nothing to do with the code that picks the sentence.
  const words = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === 'object' ? inEnglish(value) : value,
  ])
  // By now each value is a string or a number, so the template never gets an object to print. The
  // pairs become an object again because slots are found by name; the order in which a caller
  // lists the values doesn't matter.
  return fillTemplate(ENGLISH[code], Object.fromEntries(words))
}

/** For a failure that nobody awaits. */
export function told(code: TextCode, values?: CodedText['values']): { userMessage: string; coded: CodedText } {
  // Built once and used for both fields below, so that the sentence and the code come from the
  // same values. As in failure, the "values" key is missing when none were given.
  const coded = { code, ...(values && { values }) }
  // Nothing is thrown, logged or sent here: the caller gets a plain object and has to pass it on
  // itself. It holds no Error and no methods, so its fields can be spread into a larger message.
  // The sentence serves readers that know no codes, the code those that choose the language
  // themselves.
  return { userMessage: inEnglish(coded), coded }
}

/** What the application is doing: in the log's words, and with the code that the window needs to say it. */
export interface SaidLabel {
  /**
   * The finished English, with its values already filled in. It can't be translated from here,
   * since the values can no longer be told apart from the words around them.
   */
  label: string
  /**
   * The same statement before it was put into words. Both fields have to be replaced together when
   * the activity changes, or the log and the window would speak of different things; labelled
   * makes them as a pair.
   */
  codedLabel: CodedText
}

/**
 * Takes any code of the table, not just those that begin with "doing/". With
 * 'doing/tool-progress', the tool "Search" and the progress { code: 'doing/read-prompt', values: {
 * percent: 40 } }, the label reads "Search: Processing prompt… 40 %", while the coded label keeps
 * the progress as a text of its own.
 */
export function labelled(code: TextCode, values?: CodedText['values']): SaidLabel {
  // Goes through told so that the pairing of sentence and code is made in one place, and only
  // renames the two fields. A change to how told builds them therefore reaches the labels as well.
  const { userMessage: label, coded: codedLabel } = told(code, values)
  // Just these two fields, under names that don't collide with the userMessage and coded of a
  // failure when both are spread into one object.
  return { label, codedLabel }
}
