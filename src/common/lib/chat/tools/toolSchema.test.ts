/*
 * Tests both uses of a tool's schema: the reduced form that models are given, and the check of
 * their inputs against the full one. The first two tests compare schemas before and after the
 * reduction; the last one runs inputs through the check.
 */
import { expect, test } from 'vitest'
import { createToolInputCheck, plainToolSchema } from './toolSchema.ts'

const TEXT = { type: 'string' }
/**
 * Puts the form under test one level down, because the root is given the type `object` whatever it
 * says and would hide some of the results.
 */
const ofField = (field: unknown) => ({ type: 'object', properties: { field } })

/** Each is a form for which some model server refuses the whole request. */
test.each<[string, unknown, plain: unknown]>([
  ['a length', { type: 'string', minLength: 1, maxLength: 2000 }, TEXT],
  ['a pattern', { type: 'string', pattern: '^\\d+$', format: 'date' }, { type: 'string', format: 'date' }],
  ['a count', { type: 'array', items: TEXT, maxItems: 2000 }, { type: 'array', items: TEXT }],
  ['a list of anything', { type: 'array' }, { type: 'array', items: {} }],
  [
    'a list with places',
    { type: 'array', prefixItems: [{ type: 'number' }, { type: 'number' }] },
    { type: 'array', items: { type: 'number' } },
  ],
  [
    'several types',
    { type: 'array', items: { type: ['string', 'null'], maxLength: 9 } },
    { type: 'array', items: { anyOf: [TEXT, { type: 'null' }] } },
  ],
  ['an unknown type', { type: 'any', description: 'All' }, { description: 'All' }],
  ['a reference to nowhere', { $ref: 'https://example.com/a.json' }, {}],
  [
    'a parameter called “pattern”',
    { type: 'object', properties: { pattern: { type: 'string', pattern: '\\w' } } },
    { type: 'object', properties: { pattern: TEXT } },
  ],
])('models get %s in a plain form', (_case, field, plain) => {
  // Keywords are dropped, but properties are walked by name, so a parameter called `pattern`
  // survives while the keyword inside it goes. Two places of the same type collapse into one: both
  // reduce to `number`, so `items` needs no `anyOf`.
  expect(plainToolSchema(ofField(field))).toEqual(ofField(plain))
})

test('what all servers understand stays as it is', () => {
  // The reference stays because `#/$defs/Cell` is found when followed from the root. Definitions
  // are reduced like any other part, and `minimum` is among the limits that are kept.
  const schema = {
    type: 'object',
    $defs: { Cell: { anyOf: [TEXT, { type: 'number', minimum: 0 }, { type: 'null' }], description: 'A cell' } },
    properties: {
      rows: { type: 'array', items: { type: 'array', items: { $ref: '#/$defs/Cell' } } },
      mode: { type: 'string', enum: ['add', 'replace'], default: 'add' },
    },
    required: ['rows'],
    additionalProperties: false,
  }
  expect(plainToolSchema(schema)).toEqual(schema)
})

test('an input is checked against all of the schema, and none of it is changed', () => {
  const check = createToolInputCheck({
    type: 'object',
    properties: {
      code: { type: 'string', pattern: '^\\d{3}$' },
      cell: { anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'null' }] },
      at: { type: 'string', format: 'date-time' },
    },
    required: ['code'],
  })
  const fits = (input: unknown) => check(input) === undefined
  // A time without a zone fits, since the `date-time` format is taken out before the schema is
  // read. `null` fits as a member of the union.
  expect([fits({ code: '123', cell: 3 }), fits({ code: '123', cell: null, at: '2026-01-02T10:00:00' })]).toEqual([
    true,
    true,
  ])
  // '12' breaks the pattern, which the reduced form wouldn't show to a model. The number 123 isn't
  // turned into text, and the last input lacks the required `code`.
  expect([fits({ code: '12' }), fits({ code: 123 }), fits({})]).toEqual([false, false, false])
  // A schema that makes the reader throw leaves no check, so its inputs pass and refusing them is
  // up to the tool.
  expect(createToolInputCheck({ type: 'object', properties: 'none' })({ a: 1 })).toBeUndefined()
})
