/*
 * Mounts the hub settings and types into their two fields, the token first and the mirror address
 * second. The checks cover trimmed input and answers that arrive out of order.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { useModels } from '../../../store/models/models.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import HubSettings from './HubSettings.vue'

test('blanks that were copied along spoil neither the token nor the address', async () => {
  freshWindow()
  const settings = mount(HubSettings)
  const [token, mirror] = settings.findAll('input')
  await token.setValue(' hf_token ')
  await mirror.setValue(' https://mirror.example ')
  // An undefined attribute is an absent one: neither field is marked invalid, and no button is
  // disabled.
  expect([
    useModels().hfToken,
    [token, mirror].map((field) => field.attributes('aria-invalid')),
    settings.findAll('button').map((button) => button.attributes('disabled')),
  ]).toEqual(['hf_token', [undefined, undefined], [undefined, undefined]])
  settings.unmount()
})

test('the answer of an address that was corrected since says nothing of the new one', async () => {
  // Keeps the resolver of each check, so that the test decides when and in which order they are
  // answered.
  const answers: ((ok: boolean) => void)[] = []
  freshWindow({
    verifyModelHub: () =>
      new Promise((resolve) =>
        answers.push((ok) => resolve(ok ? { success: true } : { success: false, error: 'HTTP 500' })),
      ),
  })
  const settings = mount(HubSettings)
  const [, mirror] = settings.findAll('input')
  for (const address of ['https://dead.example', 'https://mirror.example']) {
    await mirror.setValue(address)
    await settings.find('button').trigger('click')
  }
  // The second address is answered first and the first one fails afterwards. That late failure
  // must not replace the message about the address now in the field.
  answers[1](true)
  await flushPromises()
  answers[0](false)
  await flushPromises()
  expect(settings.find('[role="status"]').text()).toBe('✓ Mirror is accessible')
  settings.unmount()
})
