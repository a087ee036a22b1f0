import { mount } from '@vue/test-utils'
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
  expect([
    useModels().hfToken,
    [token, mirror].map((field) => field.attributes('aria-invalid')),
    settings.findAll('button').map((button) => button.attributes('disabled')),
  ]).toEqual(['hf_token', [undefined, undefined], [undefined, undefined]])
  settings.unmount()
})
