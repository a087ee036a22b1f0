/** What the user pastes into Slack: an app that hears only direct messages, and needs no address on the internet. */
const slashCommands = [
  { command: '/help', description: 'List available commands' },
  { command: '/chat', description: 'Force a text chat reply', usage_hint: 'your message' },
  { command: '/imggen', description: 'Open the image-generation picker', usage_hint: '[prompt]' },
  { command: '/new', description: 'Start a fresh chat thread' },
  { command: '/history', description: 'List your saved Home Agent chats' },
  { command: '/load', description: 'Resume a recent chat', usage_hint: '[id]' },
  { command: '/cancel', description: 'Cancel a pending /imggen flow' },
  { command: '/reset', description: 'Restore Home Agent settings to defaults' },
]

/**
 * Several entries only work together. Socket Mode delivers events, commands and interactions over
 * a connection that the app opens itself, which is why no request URL appears here. The
 * `message.im` event needs the `im:history` scope, and the slash commands need `commands`. The
 * messages tab must be enabled and not read-only, or the user couldn't write to the bot. Removing
 * one of these breaks the others that lean on it.
 */
const manifest = {
  display_information: {
    name: 'Zembrix Home Agent',
    description: 'Chat with Zembrix from Slack — DMs only, runs over Socket Mode.',
    background_color: '#0f172a',
  },
  features: {
    app_home: { home_tab_enabled: false, messages_tab_enabled: true, messages_tab_read_only_enabled: false },
    bot_user: { display_name: 'Zembrix', always_online: true },
    slash_commands: slashCommands.map((command) => ({ ...command, should_escape: false })),
  },
  oauth_config: {
    scopes: {
      bot: [
        'chat:write',
        'commands',
        'files:read',
        'files:write',
        'im:history',
        'im:read',
        'im:write',
        'users:read',
        'reactions:write',
        'reactions:read',
      ],
    },
  },
  settings: {
    event_subscriptions: { bot_events: ['message.im'] },
    interactivity: { is_enabled: true },
    org_deploy_enabled: false,
    socket_mode_enabled: true,
    token_rotation_enabled: false,
  },
}

/**
 * Indented by two spaces, so it stays readable where it is pasted; the keys keep the order written
 * above.
 */
export const SLACK_MANIFEST = JSON.stringify(manifest, null, 2)
