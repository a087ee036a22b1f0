/** What the stores take, for tests and benchmarks that look only at the files. */
import type { ConversationFileDeps } from '../conversationFiles.ts'
import { createDiskWrites } from './diskWrites.ts'

export function testDeps(given: Partial<ConversationFileDeps> = {}): ConversationFileDeps {
  return {
    isVisitor: () => false,
    emitStored() {},
    tellUser() {},
    cancelConversationTurn() {},
    openChatTurns: () => [],
    logger: { warn() {} },
    writes: createDiskWrites(),
    ...given,
  }
}
