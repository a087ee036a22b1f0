interface GameHandoff {
  /** What was built, in the words of who built it. */
  summary: string
  /** What the user asks for now. */
  request: string
  gameName?: string
  gameDescription?: string
}

/** The first message to the agent that takes a game over. It is written for the model and stays English. */
export function gameAgentHandoffPrompt({ summary, request, gameName = '', gameDescription = '' }: GameHandoff): string {
  const card = [gameName.trim(), gameDescription.trim()].filter(Boolean).join(' — ')
  return [
    'You take over a game that another agent wrote in one step. You did not see that conversation.',
    '',
    `What it built: ${summary.trim() || card || 'A browser game, written in one step.'}`,
    '',
    `What the user asks for now: ${request.trim() || 'The user will say what to change next.'}`,
    '',
    'The whole game is the single file `index.html` in this folder. There is no `game.js` scaffold and no plan on disk, so read that file before you change anything.',
  ].join('\n')
}
