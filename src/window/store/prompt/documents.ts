/** Brings documents into the list that chats search, for the prompt bar and for the documents panel. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import {
  documentProblems,
  RETRIEVAL_IS_DOWN,
  validFileExtensions,
  type IndexedDocument,
} from '../../../common/types/rag.ts'
import { t } from '../../lib/texts.ts'
import { useConversations } from '../chat/conversations.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useErrors } from '../errors.ts'
import { toast } from '../toast.ts'
import { documentType, fileNameOf } from './fileKinds.ts'

const NEXT_READER_MS = 1200
/** A message about a whole folder would cover the chat for minutes. */
const MOST_TOLD = 8

/**
 * One after another; one that can't be read doesn't keep the others out. They are for the conversation on screen now.
 */
export async function addDocuments(paths: readonly string[]): Promise<void> {
  const settings = useTextInference()
  const conversationKey = useConversations().activeKey
  /** Told together, as one message takes the place of the other on the screen. */
  const complaints = new Set<string>()
  for (const filepath of paths) {
    const type = documentType(filepath)
    const filename = fileNameOf(filepath)
    if (!type) {
      complaints.add(noDocuments('RAG_UPLOAD_TYPE_ERROR', [filename]))
      toast.error(firstOf([...complaints]).join('\n'))
      continue
    }
    try {
      const document = await settings.addDocumentToRagList(
        { filename, filepath, type, isChecked: true },
        conversationKey,
      )
      const notice = whatIsMissing(document)
      if (notice) {
        complaints.add(notice)
        toast.warning(firstOf([...complaints]).join('\n'))
      }
    } catch (error) {
      const message = extractMessage(error)
      complaints.add(whyNotAdded(error, filename))
      useErrors().report(error, {
        category: 'inference',
        code: 'inference/rag-add-failed',
        userMessage: firstOf([...complaints]).join('\n'),
      })
      // One that took the reader's memory must not take the others along.
      if (message.includes(RETRIEVAL_IS_DOWN)) await new Promise((resolve) => setTimeout(resolve, NEXT_READER_MS))
    }
  }
}

function firstOf(told: readonly string[]): readonly string[] {
  const more = told.length - MOST_TOLD
  return more > 0 ? [...told.slice(0, MOST_TOLD), t('CLOSE_MORE', { count: more })] : told
}

/** Behind a typed cover many a PDF document is a scan. */
export function whatIsMissing({ filename: name, splitDB }: IndexedDocument): string | undefined {
  const total = splitDB[0]?.metadata.pdf?.totalPages ?? 0
  const scanned = total - new Set(splitDB.map(({ metadata }) => metadata.loc?.pageNumber)).size
  return scanned > total / 2 ? t('RAG_FILE_MOSTLY_SCANNED', { name, scanned, total }) : undefined
}

/** As the reader of documents has begun to say it behind the document's name. */
export function whyNotAdded(error: unknown, name: string): string {
  const message = extractMessage(error)
  const says = (problem: string) => message.includes(`“${name}” ${problem}`)
  if (says(documentProblems.protected)) return t('RAG_FILE_PROTECTED', { name })
  if (says(documentProblems.scanned)) return t('RAG_FILE_SCANNED', { name })
  if (says(documentProblems.empty)) return t('RAG_FILE_EMPTY', { name })
  if (says(documentProblems.tooOld)) return t('RAG_FILE_TOO_OLD', { name })
  if (says(documentProblems.tooLarge)) return t('RAG_FILE_TOO_LARGE', { name })
  if (says(documentProblems.damaged)) return t('RAG_FILE_UNREADABLE', { name })
  return t('PROMPT_ATTACH_FAILED', { name })
}

/** Dropped files come together or not at all; one that was dragged out of a web page has no place on this computer. */
export async function addDropped(files: readonly File[]): Promise<void> {
  const paths = await filePaths(files)
  const refused = files.filter((_, index) => !documentType(paths[index]!)).map(({ name }) => name)
  if (refused.length === 0) await addDocuments(paths)
  else toast.error(noDocuments(files.length > 1 ? 'RAG_UPLOAD_NONE_ADDED' : 'RAG_UPLOAD_TYPE_ERROR', refused))
}

/** Says also what would do. */
export function noDocuments(text: 'RAG_UPLOAD_TYPE_ERROR' | 'RAG_UPLOAD_NONE_ADDED', names: string[]): string {
  return t(text, { names: firstOf(names).join(', '), types: validFileExtensions.join(', ').toUpperCase() })
}

export function filePaths(files: readonly File[]): Promise<string[]> {
  return Promise.all(files.map((file) => hostApi.getFilePath(file)))
}
