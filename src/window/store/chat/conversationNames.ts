/** Names around conversations that stored files rely on. */

/** The key of the one Home Agent thread that older versions kept. */
export const HOME_AGENT_CONVERSATION_KEY = '__zmbx_home_agent__'
export const HOME_AGENT_CONVERSATION_TITLE = 'Home Agent'
/** Every Home Agent thread runs on this preset, whatever the desktop shows. */
export const HOME_AGENT_CHAT_PRESET_NAME = 'Home Agent'
