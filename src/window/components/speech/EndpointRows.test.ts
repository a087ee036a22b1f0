/*
 * Mounts the endpoint fields with the settings lock on and off, and expects their disabled state
 * to follow it.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { CLASSROOM_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import EndpointRows from './EndpointRows.vue'

test.each([true, false])('where the owner’s texts are sent is for no visitor to change: locked %s', (isLocked) => {
  freshWindow()
  globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModeLockSettings: isLocked }
  const props = {
    id: 'tts',
    exampleUrl: '',
    exampleModel: '',
    baseUrl: 'http://owner',
    model: '',
    apiKey: '',
    voice: '',
  }
  const fields = mount(EndpointRows, { props }).findAll('input')
  // Comparing with an array of four also fixes the number of fields: address, model, key and voice
  // must all be there.
  expect(fields.map(({ element }) => element.disabled)).toEqual(Array(4).fill(isLocked))
})
