/*
 * Two things are checked: which socket messages the schema accepts and what it keeps of them, and
 * which sentence an execution error turns into. Both tests are tables, so a new kind of message or
 * error needs just a row.
 */
import { expect, test } from 'vitest'
import { ComfyMessageSchema, summarizeComfyExecutionError } from './comfyMessages.ts'

const file = { filename: 'a.png', subfolder: '', type: 'output' }

// Undefined means refused: a numeric node, a progress without `max`, a file without `subfolder`,
// an unknown type. With both `images` and `gifs`, the first fitting form wins and the other key is
// dropped.
test.each([
  [{ type: 'status', data: { status: {} } }, { type: 'status' }],
  [
    { type: 'executing', data: { node: null, prompt_id: 'p' } },
    { type: 'executing', data: { node: null, prompt_id: 'p' } },
  ],
  [{ type: 'executing', data: { node: 3 } }, undefined],
  [{ type: 'progress', data: { value: 1 } }, undefined],
  [
    { type: 'executed', data: { output: { images: [file], gifs: [] } } },
    { type: 'executed', data: { output: { images: [file] } } },
  ],
  [{ type: 'executed', data: { output: { images: [{ filename: 'a.png', type: 'output' }] } } }, undefined],
  [{ type: 'executed', data: { output: { text: ['a'] } } }, undefined],
  [{ type: 'crystools.monitor', data: {} }, undefined],
])('reads %j', (message, expected) => {
  expect(ComfyMessageSchema.safeParse(message).data).toEqual(expected)
})

const line = 'x'.repeat(300)
/**
 * With the input's value, the longer name is found at the end of the path and its `---` becomes
 * `/`; without inputs, just the last part of the path remains.
 */
const damaged = {
  exception_message:
    'Error while deserializing header: HeaderTooLarge\n\nFile path: /a/checkpoints/owner---repository/model.safetensors\n\nThe safetensors file is corrupt.\n',
  node_type: 'CheckpointLoaderSimple',
}

// Order matters in the row with both "size mismatch" and "out of memory": the wrong model is
// tested first. The 300 characters of `line` are cut to 200 and an ellipsis.
test.each([
  [
    { ...damaged, current_inputs: { ckpt_name: ['owner---repository/model.safetensors'] } },
    /^“owner\/repository\/model\.safetensors” is damaged/,
  ],
  [damaged, /^“model\.safetensors” is damaged/],
  [{ exception_message: 'ERROR: VAE is invalid: None', node_type: 'VAELoader' }, /^The selected model doesn't match/],
  [
    { exception_message: 'Error(s) in loading state_dict: size mismatch, out of memory' },
    /^The selected model doesn't match this workflow/,
  ],
  [{ exception_message: 'Could not ALLOCATE 3 GB of memory' }, /^Ran out of memory/],
  [{ exception_type: 'FileNotFoundError', exception_message: '[Errno 2]' }, /^A required model or file/],
  [{ exception_message: `\n  ${line}\nmore`, node_type: 'VAEDecode' }, new RegExp(`^VAEDecode: x{200}…$`)],
  [{ exception_message: ' \n ', node_type: 'VAEDecode' }, /^The workflow failed during execution\.$/],
])('tells the user of %j', (error, sentence) => {
  expect(summarizeComfyExecutionError(error).message).toMatch(sentence)
})
