/*
 * Works the setup page for cloud providers as a user would, finding buttons by their text and
 * fields by their label, and checks what arrives in the store and at the fake host. The function
 * open sets the shared host and page, so it must run before any button is pressed or field is
 * filled. A test changes the host's behaviour through its argument or, later on, through
 * host.answer. Promises held open stand for slow calls, during which the user goes on.
 */
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useCloudMode } from '../../../store/cloud/cloudMode.ts'
import { useDialogStore } from '../../../store/dialog.ts'
import { toast } from '../../../store/toast.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import type { Answers, FakeHostApi } from '../../../testing/hostApi.ts'
import CloudModeSetupPage from './CloudModeSetupPage.vue'

let host: FakeHostApi
let page: VueWrapper

// The toasts are replaced so that tests can ask whether one was shown; callers still get a handle
// with hide.
beforeEach(() => {
  for (const kind of ['success', 'warning'] as const)
    vi.spyOn(toast, kind).mockImplementation(() => ({ hide: () => {} }))
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => page.unmount())

/**
 * By default no key is stored, encryption is available and every call succeeds with one model,
 * large. The given answers are spread last and so replace these.
 */
async function open(answers: Answers = {}) {
  host = freshWindow({
    'cloudProvider:getKey': () => null,
    'cloudProvider:saveKey': () => ({ success: true }),
    'cloudProvider:deleteKey': () => ({ success: true }),
    'cloudProvider:listModels': () => ({ success: true, data: [{ id: 'large' }] }),
    'safeStorage:isEncryptionAvailable': () => true,
    ...answers,
  })
  page = mount(CloudModeSetupPage, { attachTo: document.body })
  await flushPromises()
}

/**
 * The whole text must match, and it is joined without gaps: a provider in the list is pressed as
 * its name and state in one, such as CustomNot configured.
 */
const press = async (text: string) => {
  await page
    .findAll('button')
    .find((button) => button.text() === text)!
    .trigger('click')
  await flushPromises()
}
/**
 * Goes from the label to its field by way of the for attribute, so a label that isn't tied to a
 * field fails the test.
 */
const field = (label: string) => {
  const id = page
    .findAll('label')
    .find((element) => element.text() === label)!
    .attributes('for')
  return page.get(`[id="${id}"]`)
}

// Typing alone changes nothing in the store; a button does. The key is sent without the spaces
// around it and together with the address it is meant for.
test('what is typed reaches the store with the next deed, and the key only the main process', async () => {
  await open()
  await field('Base URL').setValue('https://models.example')
  await field('API Key').setValue(' secret ')
  expect(useCloudMode().selectedProvider?.baseUrl).toBe('')
  await press('Fetch models')
  expect(host.callsOf('cloudProvider:saveKey')).toEqual([['custom', 'secret', 'https://models.example']])
  expect([page.text().includes('✓ Fetched 1 model'), page.text().includes('✓ API key saved')]).toEqual([true, true])
  await press('Done')
  expect(page.emitted('done')).toHaveLength(1)
})

// The first save brings large. After the host's answer has changed, a new key and Done bring both
// models, though Fetch models was never pressed.
test('whoever saves another key or address has its models without asking for them', async () => {
  await open()
  const models = () => useCloudMode().selectedProvider?.models
  await field('Base URL').setValue('https://models.example')
  await press('Save')
  // Noted now, because the second fetch replaces the list.
  const seen = [models()]
  host.answer({ 'cloudProvider:listModels': () => ({ success: true, data: [{ id: 'large' }, { id: 'small' }] }) })
  await field('API Key').setValue('new')
  await press('Done')
  expect([...seen, models()]).toEqual([['large'], ['large', 'small']])
})

// Saving the first address finds its key, so none is asked for. The other server's address asks at
// once, while still being typed, and also after a fetch. The first server with /v1/ behind it
// counts as the same server again, although the fake host knows the key only under the bare
// address.
test('a key is kept for its own server, and asked for again with the address of another', async () => {
  await open({ 'cloudProvider:getKey': (_id, address) => (address === 'https://models.example' ? 'secret' : null) })
  // This placeholder is taken as the sign that no key is stored for the address in the field.
  const asksForKey = () => field('API Key').attributes('placeholder') === 'sk-…'
  await field('Base URL').setValue('https://models.example')
  await press('Save')
  const asked = [asksForKey()]
  await field('Base URL').setValue('https://other.example/v1')
  asked.push(asksForKey())
  await press('Fetch models')
  asked.push(asksForKey())
  await field('Base URL').setValue('https://models.example/v1/')
  await press('Fetch models')
  expect([...asked, asksForKey()]).toEqual([false, true, true, false])
})

// Each request for the list gets the same open promise, so the save happens while the fetch is
// still waiting. The save must neither drop the models nor turn the fetch into an error.
test('whoever saves while the models are fetched still gets them, without an error', async () => {
  const list = Promise.withResolvers<{ success: true; data: { id: string }[] }>()
  await open({ 'cloudProvider:listModels': () => list.promise })
  await field('Base URL').setValue('https://models.example')
  await press('Fetch models')
  await press('Save')
  list.resolve({ success: true, data: [{ id: 'large' }] })
  await flushPromises()
  expect([useCloudMode().selectedProvider?.models, page.find('[role=alert]').exists()]).toEqual([['large'], false])
})

// The end of storing the old key must not empty the field, which holds another one by then.
test('a key that is typed while the one before is being stored stays', async () => {
  const stored = Promise.withResolvers<{ success: true }>()
  await open({ 'cloudProvider:saveKey': () => stored.promise })
  await field('API Key').setValue('old')
  await press('Save')
  await field('API Key').setValue('new')
  stored.resolve({ success: true })
  await flushPromises()
  expect(field('API Key').element).toMatchObject({ value: 'new' })
})

// Save and Done both try and both fail. Done therefore must not leave the page, and the key stays
// in the field for another attempt.
test('a key that is not stored never reads as saved, and stays in its field', async () => {
  await open({ 'cloudProvider:saveKey': () => ({ success: false, error: 'The disk is full.' }) })
  await field('API Key').setValue('secret')
  await press('Save')
  await press('Done')
  expect([page.text().includes('The disk is full.'), page.text().includes('✓'), page.emitted('done')]).toEqual([
    true,
    false,
    undefined,
  ])
  expect((field('API Key').element as HTMLInputElement).value).toBe('secret')
  expect(toast.success).not.toHaveBeenCalled()
})

// Saving stops at a warning until it is answered. A no sends nothing to the host and says so; a
// yes to the second attempt sends the key, with no address because none was typed.
test('without a keyring the user decides whether the key is stored', async () => {
  await open({
    'safeStorage:isEncryptionAvailable': () => false,
    'safeStorage:enablePlainTextEncryption': () => ({ success: true }),
  })
  await field('API Key').setValue('secret')
  await press('Save')
  useDialogStore().answerWarning(false)
  await flushPromises()
  expect([host.callsOf('cloudProvider:saveKey'), page.text().includes('The API key was not saved.')]).toEqual([
    [],
    true,
  ])
  await press('Save')
  useDialogStore().answerWarning(true)
  await flushPromises()
  // A single call in the list also shows that the refused attempt never got this far.
  expect(host.callsOf('cloudProvider:saveKey')).toEqual([['custom', 'secret', undefined]])
  expect(toast.success).toHaveBeenCalledWith('Provider saved.')
})

// Adding writes the typed name to the provider it belongs to before the fields change over to the
// new one. Removing the new one leads back to Mine, which is now the last.
test('another provider is edited with its own values, and the last one can not be removed', async () => {
  await open()
  await field('Name').setValue('Mine')
  await press('Add provider')
  expect([useCloudMode().providers.map(({ name }) => name), (field('Name').element as HTMLInputElement).value]).toEqual(
    [['Mine', 'New provider'], 'New provider'],
  )
  await press('Remove provider')
  const remove = page.findAll('button').find((button) => button.text() === 'Remove provider')!
  // A disabled button has the attribute with an empty value; an enabled one would give undefined.
  expect([(field('Name').element as HTMLInputElement).value, remove.attributes('disabled')]).toEqual(['Mine', ''])
})

// Adding stores the first key and choosing another provider stores the second. When the third
// can't be stored, adding is called off: there are still two providers, and the key is still in
// its field.
test('a typed key is kept when the next provider is added or chosen; one that is not stored keeps its provider', async () => {
  await open()
  await field('API Key').setValue('first')
  await press('Add provider')
  await field('API Key').setValue('second')
  await press('CustomNot configured')
  expect(host.callsOf('cloudProvider:saveKey').map(([, key]) => key)).toEqual(['first', 'second'])
  host.answer({ 'cloudProvider:saveKey': () => ({ success: false, error: 'The disk is full' }) })
  await field('API Key').setValue('third')
  await press('Add provider')
  expect([useCloudMode().providers.length, (field('API Key').element as HTMLInputElement).value]).toEqual([2, 'third'])
})

// The browser counts the clicks of a double click in detail, so the second arrives with 2. It
// comes after the first removal is through and would hit the provider that is chosen next; of
// three providers two must remain.
test('a double click removes one provider, not the next as well', async () => {
  await open()
  await press('Add provider')
  await press('Add provider')
  const remove = page.findAll('button').find((button) => button.text() === 'Remove provider')!
  for (const detail of [1, 2]) {
    await remove.trigger('click', { detail })
    await flushPromises()
  }
  expect(useCloudMode().providers).toHaveLength(2)
})

// A provider without an address goes at once, as in the tests above. With one, both are still
// there while the question is open, and one goes after the answer.
test('a provider with an address goes only after a question', async () => {
  await open()
  await press('Add provider')
  await field('Base URL').setValue('https://models.example')
  await press('Remove provider')
  const confirm = () => document.querySelector<HTMLElement>('[role=alertdialog] .danger')
  // Asked repeatedly, since the dialog may take a while to appear.
  await expect.poll(confirm).not.toBeNull()
  expect(useCloudMode().providers).toHaveLength(2)
  confirm()!.click()
  await flushPromises()
  expect(useCloudMode().providers).toHaveLength(1)
})

// The lookups of the key are still open while the choice moves back and forth three times. Fields
// that lag behind must not write one provider's name into another.
test('while the keyring is slow, each provider keeps its own values', async () => {
  const key = Promise.withResolvers<null>()
  await open()
  await press('Add provider')
  // Changed only after both providers exist, so that opening and adding don't wait for the
  // keyring.
  host.answer({ 'cloudProvider:getKey': () => key.promise })
  await press('CustomNot configured')
  await press('CustomNot configured')
  await press('New providerNot configured')
  expect(useCloudMode().providers.map(({ name }) => name)).toEqual(['Custom', 'New provider'])
})

// The fetch belongs to the first provider, but the second is on the page when it ends. The models
// must go to the first, and the page must not report them under the second.
test('what comes of a fetch is told of its own provider only', async () => {
  const models = Promise.withResolvers<{ success: true; data: { id: string }[] }>()
  await open({ 'cloudProvider:listModels': () => models.promise })
  await field('Base URL').setValue('https://models.example')
  await press('Fetch models')
  await press('Add provider')
  models.resolve({ success: true, data: [{ id: 'large' }] })
  await flushPromises()
  expect([useCloudMode().providers[0]?.models, page.text().includes('✓ Fetched')]).toEqual([['large'], false])
})
