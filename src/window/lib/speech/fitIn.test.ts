/*
 * Checks how a dictated sentence is joined to the text around it: its first capital, its last full
 * stop and the spaces at both ends.
 */
import { expect, test } from 'vitest'
import { fitIn } from './fitIn.ts'

// A capital is lowered only in the middle of a sentence and only for known little words, so "Anna"
// and "Hund" keep theirs. "Las" depends on the next word: "casas" lowers it, "Vegas" doesn't. The
// full stop goes when a small letter or a sign follows.
test.each([
  ['', 'What is it?', '', 'What is it?'],
  ['Dear Anna,', 'The ship is late.', '', ' the ship is late.'],
  ['Dear Anna,\n', 'The ship is late.', '', 'The ship is late.'],
  ['It rains. ', 'The ship is late.', '', 'The ship is late.'],
  ['I think that ', 'The ship', 'would be better.', 'the ship '],
  ['I think that', 'The ship.', ' would be better.', ' the ship'],
  ['Dear Anna, did you hear what ', 'Anna said?', '', 'Anna said?'],
  ['Dear', 'Peter, thank you.', '', ' Peter, thank you.'],
  ['I will be in', 'London on Monday.', '', ' London on Monday.'],
  ['Ich glaube, ', 'Der Hund bellt.', '', 'der Hund bellt.'],
  ['Ich glaube, der ', 'Hund bellt.', '', 'Hund bellt.'],
  ['Creo que ', 'Las casas son caras.', '', 'las casas son caras.'],
  ['We go to ', 'Las Vegas.', '', 'Las Vegas.'],
  ['He says that ', 'I think so.', '', 'I think so.'],
  ['Tell her that ', "It's raining.", '', "it's raining."],
  ['I said we ', 'Don’t wait.', '', 'don’t wait.'],
  ['I met ', "Don's wife.", '', "Don's wife."],
  ['She works ', 'IT jobs.', '', 'IT jobs.'],
  ['He asked whether ', "I'm late.", '', "I'm late."],
  ['We trust ', 'NASA.', ', of course', 'NASA'],
  ['(', 'A ship', ')', 'a ship'],
  ['今日は', 'いい天気です。', '', 'いい天気です。'],
])('after %j, %j before %j is written as %j', (before, said, after, written) => {
  // The table is in reading order, whereas `fitIn` takes the spoken text first.
  expect(fitIn(said, before, after)).toBe(written)
})
