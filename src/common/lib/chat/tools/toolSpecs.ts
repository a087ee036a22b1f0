/**
 * A turn's tools as plain data. The window chooses and describes them; the bodies live in the main process, which checks
 * every call against the schema given here.
 */
import type { ChatToolSpec } from '../../../types/chat.ts'
import { isRecord } from '../../isRecord.ts'

/** Anything that describes a tool: a definition of ours, or one of the model client. */
export interface DescribedTool {
  readonly description?: unknown
  readonly inputSchema?: unknown
}

/** A validator's schema. Naming its class would load the validator with the window. */
interface SelfWritingSchema {
  toJSONSchema(options: { io: 'input' }): Record<string, unknown>
}

const ANY_OBJECT = { type: 'object' }

export function serializeToolSet(tools: Readonly<Record<string, DescribedTool>>): ChatToolSpec[] {
  return Object.entries(tools).map(([name, { description, inputSchema }]) => ({
    name,
    description: typeof description === 'string' ? description : '',
    inputSchema: toJsonSchema(inputSchema),
  }))
}

function toJsonSchema(schema: unknown): Record<string, unknown> {
  if (!isRecord(schema)) return ANY_OBJECT
  if (writesItself(schema)) return writeJsonSchema(schema)
  // The model client wraps a raw schema; MCP tools come that way.
  return isRecord(schema.jsonSchema) ? schema.jsonSchema : schema
}

/** A schema that can't be written must not cost the turn. */
function writeJsonSchema(schema: SelfWritingSchema): Record<string, unknown> {
  try {
    return schema.toJSONSchema({ io: 'input' })
  } catch (error) {
    console.error('Failed to serialize tool input schema:', error)
    return ANY_OBJECT
  }
}

function writesItself(schema: object): schema is SelfWritingSchema {
  return 'toJSONSchema' in schema && typeof schema.toJSONSchema === 'function'
}
