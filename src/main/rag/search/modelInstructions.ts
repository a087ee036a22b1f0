/**
 * Some embedding models were trained with words in front of a question, or of the texts that it is compared with, and find
 * less without them. A model is known by its name; one that isn't gets the bare texts.
 */
const instructions = [
  {
    model: /qwen3-embedding/i,
    question: 'Instruct: Given a web search query, retrieve relevant passages that answer the query\nQuery:',
    text: '',
  },
  { model: /(^|[^a-z0-9])e5-(small|base|large)/i, question: 'query: ', text: 'passage: ' },
]

export function instructionsFor(model: string): { question: string; text: string } {
  return instructions.find((known) => known.model.test(model)) ?? { question: '', text: '' }
}
