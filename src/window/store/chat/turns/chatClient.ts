import { AbstractChat } from 'ai'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'

/** Runs turns on a thread. Loaded with the first one, as it brings the whole model client. */
export class ChatClient extends AbstractChat<ZmbxUiMessage> {}
