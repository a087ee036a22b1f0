/** Everything that the main process asks this window, and who here knows the answer. */
import { answerQuestions } from '../../lib/kernel/questions.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { answerPrompt } from '../models/prompts/adapter.ts'
import { answerChatAsk } from './chatAsks.ts'
import { answerMediaRequest } from './mediaRequests.ts'

/** Once for the life of the page, before its stores have their data. */
export function startAnswers(): void {
  answerQuestions(hostApi.chat.onAsk, { resultOf: answerChatAsk, respond: hostApi.chat.answer })
  answerQuestions(hostApi.artifact.onRequest, {
    resultOf: answerMediaRequest,
    respond: hostApi.artifact.respond,
    ping: (requestId) => hostApi.artifact.respond({ requestId, progress: true }),
  })
  answerQuestions(hostApi.permissions.onPrompt, {
    resultOf: answerPrompt,
    respond: hostApi.permissions.respond,
    ping: (requestId) => hostApi.permissions.respond({ requestId, progress: true }),
  })
  answerQuestions(hostApi.agentMode.onExecuteTool, {
    resultOf: async (call) => (await whenThere('agentMode')).answerTool(call),
    respond: (answer) =>
      'error' in answer
        ? hostApi.agentMode.submitToolResult(answer.requestId, undefined, answer.error)
        : hostApi.agentMode.submitToolResult(answer.requestId, answer.result),
  })
}
