/** Says what the main process tells people in the user's language: by its code, never by its English words. */
import { extractMessage } from '../../common/lib/appErrors.ts'
import { HYBRID_CLOUD_NAME } from '../../common/lib/chat/openAiApi.ts'
import { codedTextOf, type CodedText } from '../../common/lib/codedTextOf.ts'
import type { TextCode } from '../../common/lib/codedTexts.ts'
import { t, type MessageKey } from './texts.ts'

/**
 * The Record makes a code without an entry a type error, so a new code can't be forgotten here.
 * Codes may share a text: media/not-running and media/not-ready do, and so do changes/not-saved
 * and settings/not-saved. Whoever adds a placeholder to such a text must see that each code which
 * leads to it brings the value. A text may also use the names from namesOfSettings, which no code
 * has to bring.
 */
const KEYS: Record<TextCode, MessageKey> = {
  'answer/none': 'CHAT_FAILED_NO_ANSWER',
  'answer/only-thoughts': 'CHAT_FAILED_ONLY_THOUGHTS',
  'answer/broken-off': 'CHAT_FAILED_BROKEN_OFF',
  'answer/connection-lost': 'CHAT_FAILED_CONNECTION_LOST',
  'answer/server-ended': 'CHAT_FAILED_SERVER_ENDED',
  'answer/endless': 'CHAT_FAILED_ENDLESS',
  'answer/repeats': 'CHAT_FAILED_REPEATS',
  'answer/web-page': 'CHAT_FAILED_WEB_PAGE',
  'answer/no-stream': 'CHAT_FAILED_NO_STREAM',
  'answer/unreadable': 'CHAT_FAILED_UNREADABLE',
  'answer/format': 'CHAT_FAILED_FORMAT',
  'answer/too-long': 'CHAT_FAILED_TOO_LONG',
  'answer/tools-too-long': 'CHAT_FAILED_TOOLS',
  'answer/too-long-there': 'CHAT_FAILED_TOO_LONG_THERE',
  'answer/no-eyes': 'CHAT_FAILED_NO_EYES',
  'answer/history-refused': 'CHAT_FAILED_HISTORY',
  'answer/key-unfit': 'CHAT_FAILED_KEY',
  'server/http': 'CHAT_FAILED_HTTP',
  'server/http-words': 'CHAT_FAILED_HTTP_WORDS',
  'server/unreachable': 'CHAT_FAILED_UNREACHABLE',
  'server/redirects': 'CHAT_FAILED_REDIRECT',
  'server/address-refused': 'CLOUD_FETCH_UNREACHABLE',
  'server/core-stopped': 'CHAT_FAILED_NO_CORE',
  'hub/status': 'HUB_STATUS',
  'hub/sign-in': 'HUB_SIGN_IN',
  'model/no-server': 'CHAT_FAILED_NOT_INSTALLED',
  'model/no-memory': 'CHAT_FAILED_MEMORY',
  'model/no-memory-to-read': 'CHAT_FAILED_READER_MEMORY',
  'model/exit': 'CHAT_FAILED_EXIT',
  'model/exit-of-reader': 'CHAT_FAILED_READER_EXIT',
  'model/damaged': 'CHAT_FAILED_DAMAGED',
  'model/unknown-kind': 'CHAT_FAILED_UNKNOWN_KIND',
  'model/parameter-refused': 'CHAT_FAILED_PARAMETER',
  'model/no-library': 'CHAT_FAILED_LIBRARY',
  'model/with-output': 'CHAT_FAILED_OUTPUT',
  'program/no-library': 'LIBRARY_MISSING',
  'program/blocked': 'BLOCKED_BY_WINDOWS',
  'install/no-connection': 'INSTALL_NO_CONNECTION',
  'install/disk-full': 'INSTALL_DISK_FULL',
  'media/wrong-model': 'MEDIA_FAILED_WRONG_MODEL',
  'media/damaged-model': 'MEDIA_FAILED_DAMAGED_MODEL',
  'media/partly-refused': 'MEDIA_PARTLY_REFUSED',
  'media/no-memory': 'MEDIA_FAILED_NO_MEMORY',
  'media/no-file': 'MEDIA_FAILED_NO_FILE',
  'media/workflow-failed': 'MEDIA_FAILED_WORKFLOW',
  'media/no-result': 'MEDIA_FAILED_NO_RESULT',
  'media/dropped': 'MEDIA_FAILED_DROPPED',
  'media/stalled': 'MEDIA_FAILED_STALLED',
  'media/stopped': 'MEDIA_FAILED_STOPPED',
  'media/not-running': 'MEDIA_FAILED_NO_SERVER',
  'media/not-ready': 'MEDIA_FAILED_NO_SERVER',
  'media/no-connection': 'MEDIA_FAILED_CONNECTION',
  'media/connection-lost': 'MEDIA_FAILED_CONNECTION',
  'media/no-image-server': 'MEDIA_FAILED_SERVER_START',
  'media/inputs-missing': 'MEDIA_FAILED_INPUTS',
  'channel/no-token': 'CHANNEL_NO_SAVED_TOKEN',
  'channel/no-telegram-message': 'CHANNEL_TELEGRAM_NO_MESSAGE',
  'channel/no-slack-message': 'CHANNEL_SLACK_NO_MESSAGE',
  'channel/bad-token': 'CHANNEL_TELEGRAM_BAD_TOKEN',
  'channel/telegram-refused': 'CHANNEL_TELEGRAM_REFUSED',
  'channel/slack-refused': 'CHANNEL_SLACK_REFUSED',
  'channel/slack-socket-off': 'CHANNEL_SLACK_SOCKET_OFF',
  'channel/slack-app-refused': 'CHANNEL_SLACK_APP_REFUSED',
  'file/disk-full': 'NOT_SAVED_DISK_FULL',
  'file/in-use': 'NOT_SAVED_IN_USE',
  'file/no-right': 'NOT_SAVED_NO_RIGHT',
  'file/out-of-reach': 'NOT_SAVED_OUT_OF_REACH',
  'picture/foreign-format': 'PICTURE_FOREIGN_FORMAT',
  'picture/damaged': 'PICTURE_DAMAGED',
  'changes/not-saved': 'NOT_SAVED',
  'settings/not-saved': 'NOT_SAVED',
  'settings/unusable': 'STORED_SETTINGS_UNUSABLE',
  'settings/unreadable': 'STORED_SETTINGS_UNREADABLE',
  'settings/kept': 'STORED_FILE_KEPT',
  'models/folders-unreadable': 'STORED_MODEL_FOLDERS_UNREADABLE',
  'preferences/unreadable': 'STORED_PREFERENCES_UNREADABLE',
  'conversation/unreadable': 'STORED_CONVERSATION_UNREADABLE',
  'conversations/unreadable': 'STORED_CONVERSATIONS_UNREADABLE',
  'media/unreadable': 'STORED_MEDIA_UNREADABLE',
  'media/many-unreadable': 'STORED_MEDIA_MANY_UNREADABLE',
  'session/unreadable': 'STORED_SESSION_UNREADABLE',
  'sessions/unreadable': 'STORED_SESSIONS_UNREADABLE',
  'mcp/no-program': 'MCP_NO_PROGRAM',
  'mcp/ended': 'MCP_ENDED',
  'mcp/ended-early': 'MCP_ENDED_EARLY',
  'mcp/ended-words': 'MCP_ENDED_WORDS',
  'mcp/late': 'MCP_LATE',
  'mcp/missing': 'MCP_MISSING',
  'mcp/tool-refused': 'MCP_TOOL_REFUSED',
  'mcp/forgotten': 'MCP_FORGOTTEN',
  'documents/not-searched': 'RAG_SEARCH_FAILED',
  'documents/nothing-found': 'RAG_NOTHING_FOUND',
  'station/no-way-out': 'DEMO_MODE_BLOCKED',
  'doing/load-model': 'CHAT_LOADING_MODEL',
  'doing/reload-model': 'CHAT_RELOADING_MODEL',
  'doing/load-voice': 'SPEECH_LOADING_VOICE',
  'doing/speak': 'SPEECH_GENERATING',
  'doing/transcribe': 'SPEECH_TRANSCRIBING_AUDIO',
  'doing/search-web': 'CHAT_WEB_SEARCHING',
  'doing/browse': 'CHAT_WEB_BROWSING',
  'doing/capture-page': 'CHAT_WEB_SCREENSHOT_RUNNING',
  'doing/create-media': 'CHAT_MEDIA_CREATING',
  'doing/generate-image': 'AGENT_DOING_CREATE_IMAGE',
  'doing/edit-image': 'AGENT_DOING_EDIT_IMAGE',
  'doing/run-tool': 'AGENT_DOING_TOOL',
  'doing/tool-progress': 'MCP_TOOL_PROGRESS',
  'doing/start-server': 'MCP_STARTING',
  'doing/read-documents': 'COM_ACTIVITY_READING_DOCS',
  'doing/read-prompt': 'COM_ACTIVITY_PROMPT_READ',
  'doing/remember': 'AGENT_REMEMBERING',
  'doing/screenshot': 'CHAT_SCREENSHOT_RUNNING',
  'doing/wait-for-provider': 'CHAT_WAITING_FOR_PROVIDER',
}

/** `english` is shown for what has no code: the words of a server or of the system. */
export function say(coded: CodedText | undefined, english: string): string {
  // Without a coded text the key is undefined. It is also undefined for a code that the table
  // doesn't know: the types rule that out, but coded texts also arrive as data, for instance in
  // the metadata of a message that endNote reads.
  const key = coded && KEYS[coded.code]
  // The fallback is returned as it came, neither translated nor filled in. An error that says
  // "vk::DeviceLost" reads the same in each language.
  if (!key) return english
  // A value may be a coded text itself and is then put into words first. For changes/not-saved
  // with the reason file/disk-full, the inner call gives "Der Datenträger ist voll." in German,
  // and that sentence takes the place of the reason in the outer text. A nested text brings no
  // English words of its own, so an unknown code inside leaves its place empty instead of showing
  // an object.
  const values = Object.entries(coded.values ?? {}).map(([name, value]) => [
    name,
    typeof value === 'object' ? say(value, '') : value,
  ])
  // The values of the coded text come last and win: one that brings its own "name" replaces the
  // general one from namesOfSettings. The other way round, a text about a certain server or tool
  // would show the wrong name. The general names are passed with every text, whether it mentions
  // them or not.
  return t(key, { ...namesOfSettings(), ...Object.fromEntries(values) })
}

/** Why something failed, whatever was thrown or answered. */
export function explain(failed: unknown): string {
  // The code has precedence, and the extracted message serves only when no text is found for it.
  // So failure('answer/only-thoughts') is told in the user's language, while a plain Error keeps
  // its own message. Callers can pass what they caught without looking at its type first.
  return say(codedTextOf(failed), extractMessage(failed))
}

/** As the window itself calls them. */
function namesOfSettings(): Record<string, string> {
  // Asked for anew at each call and not kept in a constant, because showLanguage can change the
  // language while the window runs. Since the labels come from text keys, a message that sends the
  // user to a setting follows when its label is reworded: in German, maxTokens becomes "Max.
  // Token". Only the first name is a fixed constant and the same in all languages.
  return {
    name: HYBRID_CLOUD_NAME,
    maxTokens: t('ANSWER_MAX_TOKENS'),
    thinking: t('AGENT_SETTINGS_THINKING'),
    core: t('SETUP_ROW_CORE_SERVICES'),
    setup: t('SETUP_WIZARD_TITLE'),
  }
}
