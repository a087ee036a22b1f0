/**
 * A turn's tools as plain data. The window chooses and describes them; the bodies live in the main process, which checks
 * every call against the schema given here.
 */
import { z } from 'zod'
import type { ChatToolSpec } from '../../types/chat.ts'
import { isRecord } from '../isRecord.ts'

/** Anything that describes a tool: a definition of ours, or one of the model client. */
export interface DescribedTool {
  readonly description?: unknown
  readonly inputSchema?: unknown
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
  if (schema instanceof z.ZodType) return writeJsonSchema(schema)
  if (!isRecord(schema)) return ANY_OBJECT
  // The model client wraps a raw schema; MCP tools come that way.
  return isRecord(schema.jsonSchema) ? schema.jsonSchema : schema
}

/** A schema that can't be written must not cost the turn. */
function writeJsonSchema(schema: z.ZodType): Record<string, unknown> {
  try {
    return z.toJSONSchema(schema, { io: 'input' })
  } catch (error) {
    console.error('Failed to serialize tool input schema:', error)
    return ANY_OBJECT
  }
}
