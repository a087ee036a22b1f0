/*
 * Checks the list edits and the turn texts against one shared list of two steps. The edits return
 * new lists or the same one untouched, so the tests can share it without resetting it. Turn texts
 * are built from what `stepPrompts` has trimmed and thinned out.
 */
import { expect, test } from 'vitest'
import { firstStepTurn, stepPrompts, stepTurn, withStepInserted, withStepMoved } from './steps.ts'

const steps = [
  { id: 'a', prompt: 'search' },
  { id: 'b', prompt: 'summarise' },
]

test('a step goes behind another one, or to the end', () => {
  const inserted = withStepInserted(steps, 'a')
  expect(inserted.map(({ prompt }) => prompt)).toEqual(['search', '', 'summarise'])
  expect(new Set(inserted.map(({ id }) => id)).size).toBe(3)
  expect(withStepInserted(steps, 'nobody').map(({ prompt }) => prompt)).toEqual(['search', 'summarise', ''])
})

test('a step moves as far as the list goes', () => {
  expect(withStepMoved(steps, 'b', 'up').map(({ id }) => id)).toEqual(['b', 'a'])
  expect(withStepMoved(steps, 'a', 'up')).toBe(steps)
  expect(withStepMoved(steps, 'b', 'down')).toBe(steps)
  // An unknown id gives `from` -1 and `to` 0: there is a neighbour but no step, so nothing is
  // swapped.
  expect(withStepMoved(steps, 'nobody', 'down')).toBe(steps)
})

test('the first turn says how many steps come, and what the user added', () => {
  // The third prompt trims to nothing and is dropped, so the texts count 2 steps, not 3.
  const prompts = stepPrompts([...steps, { id: 'c', prompt: ' \n' }])
  expect(firstStepTurn(' only news from Germany ', prompts).split('\n')).toEqual([
    'Carry this out in 2 steps. I will send them one at a time; do only the current one, then stop.',
    '',
    'For this run the user added: "only news from Germany"',
    'Apply it to every step it is relevant to. Where it conflicts with a step, follow the user.',
    '',
    'Step 1 of 2: search',
  ])
  expect(stepTurn(2, prompts)).toBe('Step 2 of 2: summarise')
  expect(firstStepTurn(' \t\n', ['search'])).toBe('Carry this out in one step:\n\nsearch')
})
