/** How an answer fails without a reason from its server. The main process tells it in these words, by which the window knows it. */
export const ANSWER_FAILURES = {
  noAnswer: 'The model ended without an answer. Try again, or ask in other words.',
  onlyThoughts:
    'The model was still thinking when it ran out of tokens. Raise “Max tokens” in the settings, or switch “Thinking” off.',
  brokenOff: 'The answer broke off: the server ended it before it was complete.',
  connectionLost: 'The connection to the server was lost before the answer was complete.',
  serverEnded:
    "The model's server ended before it answered. Ask again to load the model anew. If it ends again, reduce the context size or choose a smaller model.",
} as const
