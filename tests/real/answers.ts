/**
 * Holds a stand-in of the tests against its program. Of an answer it compares what the application can go by: the status,
 * which fields there are and of what kind, and word for word what stands for a reason.
 */
const SAID_EXACTLY = new Set(['object', 'role', 'finish_reason', 'type', 'code', 'status', 'owned_by'])
/** Numbers and names of one run stand for any others. */
const ANY = /\d+|'[^']*'/g

export interface Answer {
  status: number
  body: unknown
}

export async function answerOf(response: Response): Promise<Answer> {
  const text = await response.text()
  const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
  return { status: response.status, body: isStream ? eventsIn(text) : text.startsWith('{') ? JSON.parse(text) : text }
}

function eventsIn(text: string): unknown[] {
  const events = text.split('\n\n').filter(Boolean)
  return events.map((event) => (event.startsWith('data: {') ? JSON.parse(event.slice('data: '.length)) : event))
}

/** Both sides of a comparison go through this. */
export function formOf(value: unknown, name = ''): unknown {
  if (Array.isArray(value)) {
    const forms = value.map((item) => formOf(item))
    // How many pieces a text comes in is up to the model.
    return forms.filter((form, index) => JSON.stringify(form) !== JSON.stringify(forms[index - 1]))
  }
  if (value !== null && typeof value === 'object') {
    const entries = Object.entries(value).map(([key, item]) => [key, formOf(item, key)] as const)
    return Object.fromEntries(entries.sort(([a], [b]) => a.localeCompare(b)))
  }
  if (SAID_EXACTLY.has(name)) return value
  if (name === 'message' && typeof value === 'string') return value.replace(ANY, '…')
  return value === null ? null : typeof value
}
