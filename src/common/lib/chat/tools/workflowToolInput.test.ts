/*
 * Checks how a tool call's raw JSON is mended: an unusable input ends up with the default
 * workflow, and undefined means that the call can stay as it came.
 */
import { expect, test } from 'vitest'
import { repairWorkflowToolInput } from './workflowToolInput.ts'

const workflows = { names: ['Draft Image', 'Animate'], defaultWorkflow: 'Draft Image' }

// The results are compared as strings, so key order counts: a replaced workflow keeps its place,
// an added one comes last.
test.each([
  ['{"workflow":"Animate","prompt":"a cat"}', undefined],
  ['{"workflow":"animate","prompt":"a cat"}', '{"workflow":"Draft Image","prompt":"a cat"}'],
  ['{"prompt":"a cat"}', '{"prompt":"a cat","workflow":"Draft Image"}'],
  ['not json{', '{"workflow":"Draft Image"}'],
  ['["Animate"]', '{"workflow":"Draft Image"}'],
  ['', '{"workflow":"Draft Image"}'],
])('the input %s becomes %s', (input, mended) => {
  expect(repairWorkflowToolInput(input, workflows)).toBe(mended)
})

test('without workflows there is none to fall back to', () => {
  expect(repairWorkflowToolInput('{}', { ...workflows, names: [] })).toBeUndefined()
})

test('what is nearly always the same may be left out', () => {
  const usual = { batchSize: 1 }
  const given = { workflow: workflows.names[0], prompt: 'a cat' }
  // Parsed before comparing, because the usual values come first in the mended string.
  expect(JSON.parse(repairWorkflowToolInput(JSON.stringify(given), workflows, usual)!)).toEqual({ ...given, ...usual })
  // A key that is present counts, whatever its value, so 2 isn't reset to 1.
  expect(repairWorkflowToolInput(JSON.stringify({ ...given, batchSize: 2 }), workflows, usual)).toBeUndefined()
})
