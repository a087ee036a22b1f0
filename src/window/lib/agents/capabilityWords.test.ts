/*
 * Checks that a command's description comes from the shown language when it has a text for it, and
 * otherwise stays as it was given.
 */
import { expect, onTestFinished, test } from 'vitest'
import { showLanguage } from '../texts.ts'
import { inOwnWords } from './capabilityWords.ts'

test('a slash command says in the user’s language what it does', () => {
  showLanguage({ AGENT_COMMAND_MEMORY_INSIGHTS: 'Zeigt, was gemerkt ist.' })
  // The language is shared by the whole module, so it is reset even when an expectation fails.
  onTestFinished(() => showLanguage(null))
  const commands = [
    { command: '/memory-insights', description: 'Show what is currently remembered.' },
    { command: '/other', description: 'Something else.' },
  ]
  const { commands: told } = inOwnWords({ id: 'memory', label: 'Memory', summary: '', requires: [], commands })
  expect(told.map(({ description }) => description)).toEqual(['Zeigt, was gemerkt ist.', 'Something else.'])
})
