/**
 * What asks models, by way of the package `ai`. That one takes longer to load than the rest of the chat, and nobody asks before
 * the window has opened: so all of this is loaded late, with `import()`, and nothing that the start needs may import it.
 */
export { createClientModel } from './model/clientModel.ts'
export { prefill } from './prefill.ts'
export { createTurnRunner } from './runTurn.ts'
export { createSummaries } from './summaries.ts'
export { runToolAgent } from './tools/toolAgent.ts'
export { buildToolSet, repairChatToolCall } from './tools/toolSet.ts'
