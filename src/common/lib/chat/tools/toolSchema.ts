/**
 * The two sides of a tool's JSON Schema. Model servers turn schemas into grammars and templates, and refuse a whole request
 * for one detail that they don't know; so models get a plain form of it, and their calls are checked against all of it.
 */
import { z } from 'zod'
import { isRecord } from '../../isRecord.ts'

type JsonSchema = Record<string, unknown>

const TYPES = new Set<unknown>(['string', 'number', 'integer', 'boolean', 'null', 'array', 'object'])
/** Kept as they are: what a model can read, and every server understands. */
const WORDS = ['title', 'description', 'default', 'examples'] as const
const LIMITS = ['minimum', 'maximum', 'exclusiveMinimum', 'exclusiveMaximum'] as const
const DEFINITIONS = ['$defs', 'definitions'] as const
/** Nobody's tool is nested like this, and some template would go through it. */
const DEEPEST = 40

/** Without patterns, lengths and counts; every list says what it holds, and everything has one type. */
export function plainToolSchema(schema: JsonSchema): JsonSchema {
  return { ...plain(schema, schema, 0), type: 'object' }
}

function plain(schema: unknown, root: JsonSchema, depth: number): JsonSchema {
  if (!isRecord(schema) || depth > DEEPEST) return {}
  const inner = (part: unknown) => plain(part, root, depth + 1)
  const innerOf = (parts: unknown) =>
    isRecord(parts) ? Object.fromEntries(Object.entries(parts).map(([name, part]) => [name, inner(part)])) : undefined
  const said = withoutGaps({
    ...pick(schema, WORDS),
    ...Object.fromEntries(DEFINITIONS.map((name) => [name, innerOf(schema[name])])),
  })
  if (typeof schema.$ref === 'string') return leadsSomewhere(schema.$ref, root) ? { ...said, $ref: schema.$ref } : said
  if (Array.isArray(schema.enum)) return { ...said, ...oneType(schema.type), enum: schema.enum }
  if ('const' in schema) return { ...said, const: schema.const }

  const shape = withoutGaps({
    ...Object.fromEntries(LIMITS.map((name) => [name, typeof schema[name] === 'number' ? schema[name] : undefined])),
    format: typeof schema.format === 'string' ? schema.format : undefined,
    properties: innerOf(schema.properties),
    required: Array.isArray(schema.required) ? schema.required.filter((name) => typeof name === 'string') : undefined,
    additionalProperties: isRecord(schema.additionalProperties)
      ? inner(schema.additionalProperties)
      : schema.additionalProperties,
    ...Object.fromEntries(
      ['anyOf', 'oneOf', 'allOf'].map((name) => {
        const parts = schema[name]
        return [name, Array.isArray(parts) && parts.length > 0 ? parts.map(inner) : undefined]
      }),
    ),
  })
  const named = [schema.type].flat().filter((type) => TYPES.has(type))
  const types = named.length === 0 && ('items' in schema || 'prefixItems' in schema) ? ['array'] : named
  const items = () => ({ items: itemsOf(schema, inner) })
  if (types.length < 2 || 'anyOf' in shape || 'oneOf' in shape) {
    return { ...said, ...oneType(types), ...shape, ...(types.includes('array') && items()) }
  }
  const { properties, required, additionalProperties, ...others } = shape
  const ofObject = withoutGaps({ properties, required, additionalProperties })
  const anyOf = types.map((type) => ({
    type,
    ...(type === 'object'
      ? ofObject
      : type === 'array'
        ? items()
        : type === 'null' || type === 'boolean'
          ? {}
          : others),
  }))
  return { ...said, anyOf }
}

/** A list whose places have types of their own becomes one that holds any of them. */
function itemsOf({ items, prefixItems }: JsonSchema, inner: (part: unknown) => JsonSchema): JsonSchema {
  const places = [prefixItems, items].filter(Array.isArray).flat()
  if (places.length === 0) return inner(items)
  const kinds = [...new Map(places.map(inner).map((kind) => [JSON.stringify(kind), kind])).values()]
  return kinds.length === 1 ? kinds[0]! : { anyOf: kinds }
}

function oneType(type: unknown): JsonSchema {
  const types = [type].flat().filter((one) => TYPES.has(one))
  return types.length === 1 ? { type: types[0] } : {}
}

function leadsSomewhere(reference: string, root: JsonSchema): boolean {
  if (!reference.startsWith('#/')) return false
  const names = reference.slice(2).split('/')
  return names.reduce<unknown>((place, name) => (isRecord(place) ? place[name] : undefined), root) !== undefined
}

function pick(schema: JsonSchema, names: readonly string[]): JsonSchema {
  return Object.fromEntries(names.filter((name) => name in schema).map((name) => [name, schema[name]]))
}

function withoutGaps(record: JsonSchema): JsonSchema {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
}

/** Gives what is wrong with an input. It changes nothing of it: a number stays a number, and `null` is a value. */
export function createToolInputCheck(schema: JsonSchema): (input: unknown) => z.ZodError | undefined {
  const check = readSchema(schema)
  return (input) => check?.safeParse(input).error
}

/** Some keywords can't be checked, and some servers' schemas are no schemas; the tool itself then has to say no. */
function readSchema(schema: JsonSchema): z.ZodType | undefined {
  try {
    return z.fromJSONSchema(withoutStrictTimes(schema))
  } catch {
    return undefined
  }
}

/** Models write times without a zone, which most tools take and the letter of the format forbids. */
function withoutStrictTimes(schema: JsonSchema): JsonSchema {
  return JSON.parse(
    JSON.stringify(schema, (name, value) => (name === 'format' && value === 'date-time' ? undefined : value)),
  )
}
