/*
 * Checks the store of the user's favourites and corrections, each test starting in a fresh window.
 */
import { expect, test } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { useModelPreferences } from './preferences.ts'

const ID = 'ggufLLM:own/chat/chat.gguf'

function open() {
  freshWindow()
  return useModelPreferences()
}

test('a favourite is found under any form of its name', () => {
  const preferences = open()
  preferences.setFavorite(ID, true)
  // Case, the --- separator and the backslash make no difference, so this finds the entry stored
  // under ID.
  expect(preferences.flagsFor('ggufLLM', 'Own---chat\\chat.gguf')).toEqual({ favorite: true })
})

test('corrections replace each other whole, and a plain no is one', () => {
  const preferences = open()
  preferences.setFavorite(ID, true)
  preferences.setCapabilities(ID, { supportsVision: true, maxContextSize: 4096 })
  // An undefined value is no correction, so 4096 goes, while false stays.
  preferences.setCapabilities(ID, { supportsVision: false, maxContextSize: undefined })
  expect(preferences.preferences).toEqual({ [ID]: { favorite: true, capabilities: { supportsVision: false } } })
  preferences.resetCapabilities(ID)
  expect(preferences.preferences).toEqual({ [ID]: { favorite: true } })
})

test('no empty entry is left behind', () => {
  const preferences = open()
  preferences.setFavorite(ID, true)
  // No defined value is left, so no capabilities are stored; when favorite goes too, so does the
  // entry.
  preferences.setCapabilities(ID, { supportsVision: undefined })
  preferences.setFavorite(ID, false)
  expect(preferences.preferences).toEqual({})
})
