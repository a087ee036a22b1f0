/** Speaks the retrieval worker's protocol: documents come back late, searches at once, and some names cause trouble. */
import type { RetrievalWorkerAnswer, RetrievalWorkerMessage } from '../../src/main/rag/retrievalWorker.ts'

/**
 * Kept from 'init' and handed back as the one search result, which shows the path this process was
 * given.
 */
let embeddingCachePath = ''
const answer = (message: RetrievalWorkerAnswer) => void process.send?.(message)

process.on('message', (message: RetrievalWorkerMessage) => {
  if (message.type === 'init') {
    embeddingCachePath = message.embeddingCachePath
  } else if (message.type === 'addDocumentToRAGList') {
    const {
      id,
      type,
      args: { document },
    } = message
    // 'crash' exits without an answer and 'broken' fails at once. Other names answer from a timer,
    // so 'slow' with its 60 ms can be overtaken by a document sent after it.
    if (document.filename === 'crash') process.exit(1)
    else if (document.filename === 'broken') answer({ id, type, error: 'Invalid document type' })
    else setTimeout(() => answer({ id, type, returnValue: document.filename }), document.filename === 'slow' ? 60 : 0)
  } else if (message.type === 'embedInputUsingRag') {
    answer({ id: message.id, type: message.type, returnValue: [embeddingCachePath] })
  } else if (message.type !== 'stop') {
    // These get an answer without a value; 'init' and 'stop' get none.
    answer({ id: message.id, type: message.type })
  }
})
