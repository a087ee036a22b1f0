/*
 * Mounts the capability form and the dialogs for adding, editing and deleting a model into the
 * real document, and works them as a user does, by the words on their labels and buttons.
 * `openChatWindow` sets up the stores before each mount; `add` builds on it with a faked backend
 * and host and leaves a typed reference ready to submit. The tests then compare what was emitted
 * with what reached the stores, the host and the backend. The helpers search the whole document
 * rather than one wrapper.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import type { ModelCapabilityValues } from '../../../../common/lib/models/modelLibrary.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { ModelServiceBackend } from '../../../../common/types/models.ts'
import { openChatWindow } from '../../../store/chat/testing.ts'
import { useErrors } from '../../../store/errors.ts'
import { useModels } from '../../../store/models/models.ts'
import { fakeAiBackend } from '../../../testing/aiBackend.ts'
import type { FakeHostApi } from '../../../testing/hostApi.ts'
import { modelEntry } from '../../../testing/models.ts'
import { everyService } from '../../../testing/services.ts'
import AddModelDialog from './AddModelDialog.vue'
import DeleteModelDialog from './DeleteModelDialog.vue'
import EditModelCapabilitiesDialog from './EditModelCapabilitiesDialog.vue'
import ModelCapabilityFields from './ModelCapabilityFields.vue'

// `press`, `fieldOf` and `text` take the first match in the document, so a dialog left over from
// one test would answer in the next.
enableAutoUnmount(afterEach)

/**
 * Runs of whitespace become one space, so expected sentences don't depend on line breaks in a
 * template. Without an open dialog the result is undefined, not an empty string.
 */
const text = () => document.querySelector('[role=dialog], [role=alertdialog]')?.textContent.replace(/\s+/g, ' ')
/**
 * The click happens synchronously, before the first await; a caller that holds the promise back
 * can therefore act while the handler is still waiting.
 */
async function press(label: string) {
  const found = [...document.querySelectorAll<HTMLElement>('button, label')].find(({ textContent }) =>
    textContent.trim().startsWith(label),
  )
  if (!found) throw new Error(`Nothing is called ${label}`)
  found.click()
  await flushPromises()
}
/**
 * The label must begin with the text exactly, as nothing is trimmed here. If none does, the result
 * is null in spite of the cast, and `type` fails when it sets the value.
 */
function fieldOf(label: string) {
  const id = [...document.querySelectorAll('label')].find(({ textContent }) => textContent.startsWith(label))?.htmlFor
  return document.getElementById(id ?? '') as HTMLInputElement
}
async function type(label: string, value: string) {
  const field = fieldOf(label)
  field.value = value
  // A value set by script fires no event, so the component would not hear of it.
  field.dispatchEvent(new Event('input'))
  await flushPromises()
}

/* The form */

async function form(serviceBackend: ModelServiceBackend, modelValue: ModelCapabilityValues = {}) {
  await openChatWindow()
  const seen: ModelCapabilityValues[] = []
  const wrapper = mount(ModelCapabilityFields, {
    attachTo: document.body,
    props: {
      serviceBackend,
      modelValue,
      showAdvanced: true,
      'onUpdate:modelValue': (values: ModelCapabilityValues) => {
        seen.push(values)
        // Plays the parent: each update comes back as a prop. Without it a second press would
        // start from the first values again.
        void wrapper.setProps({ modelValue: values })
      },
    },
  })
  return seen
}

// The first press switches tool calls off, which leaves the key undefined, and `toEqual` treats
// that like a missing key. Switching vision off drops the projector `own/p`, and switching it on
// again doesn't bring it back.
test('a box that is off says nothing, and vision takes its projector along', async () => {
  const seen = await form('llama_cpp', { supportsVision: true, mmproj: 'own/p', supportsToolCalling: true })
  await press('Tool calls')
  await press('Understands images')
  await press('Understands images')
  expect(seen).toEqual([
    { supportsVision: true, mmproj: 'own/p' },
    { supportsVision: undefined, mmproj: undefined },
    { supportsVision: true, mmproj: undefined },
  ])
})

// The `blob/main` part of the address goes and the folder `eyes` stays. The value is read right
// after the blur without a flush, so the update has to be emitted synchronously.
test('the address of a projector becomes its reference when the field is left', async () => {
  const seen = await form('llama_cpp', { supportsVision: true })
  await type('Vision model', 'https://huggingface.co/own/new/blob/main/eyes/p.gguf')
  fieldOf('Vision model').dispatchEvent(new Event('blur'))
  expect(seen.at(-1)).toEqual({ supportsVision: true, mmproj: 'own/new/eyes/p.gguf' })
})

// 4096.9 is cut to 4096, not rounded to 4097; 0 and an empty field both give undefined.
test('a context size is kept as it was typed, and only a size above 0 counts', async () => {
  const seen = await form('llama_cpp')
  for (const typed of ['0', '4096.9', '']) await type('Maximum context', typed)
  expect(seen.map(({ maxContextSize }) => maxContextSize)).toEqual([undefined, 4096, undefined])
})

/* Adding */

const REFERENCE = 'own/new/new.gguf'

/**
 * Only types the reference; each test presses Add itself. The given `answers` are spread last and
 * so replace the defaults, and `exists` decides what the lookup of a repository finds.
 */
async function add(reference: string, { exists = true, answers = {} } = {}) {
  const ai = fakeAiBackend({ '/api/checkHFRepoExists': () => ({ exists }) })
  const { host, chat } = await openChatWindow({
    services: everyService,
    answers: {
      loadModels: () => [{ name: 'own/known/known.gguf', type: 'llamaCPP' }],
      scanModelLibrary: () => ({ models: [], failedPathKeys: [] }),
      'permissions:requestDownload': () => ({ success: true }),
      ...answers,
    },
  })
  // The check for duplicates compares with the loaded list, so the known model must be in it
  // before anything is added.
  await useModels().whenReady()
  const wrapper = mount(AddModelDialog, { attachTo: document.body })
  await flushPromises()
  await type('Hugging Face repository', reference)
  return { ai, host, chat, wrapper }
}

/**
 * Each call carries a list of models as its first argument; the ids of all calls end up in one
 * flat list.
 */
const requested = (host: FakeHostApi) =>
  host
    .callsOf('permissions:requestDownload')
    .flatMap(([models]) => (models as DownloadModelParam[]).map(({ repo_id: id }) => id))

// The blanks around the reference must not reach the stored name. `largeMoe: false` is the form's
// starting value and is stored because only undefined values are left out.
test('a new model is looked up, listed, chosen and asked for', async () => {
  const { host, chat, wrapper } = await add(` ${REFERENCE} `)
  await press('Tool calls')
  await press('Add')
  // The download is started without being awaited, after the library has been refreshed, so it may
  // need another round of promises.
  await flushPromises()
  expect(useModels().models.at(-1)).toMatchObject({
    name: REFERENCE,
    type: 'llamaCPP',
    supportsToolCalling: true,
    largeMoe: false,
    isCustom: true,
  })
  expect([chat.selectedModels.llamaCPP, requested(host), wrapper.emitted('close')]).toEqual([
    REFERENCE,
    [REFERENCE],
    [[]],
  ])
})

// The click has already started the lookup when the dialog is unmounted. Disposing the scope marks
// the addition as cancelled, and `add` looks at that mark after the lookup and before it records
// anything.
test('a dialog that is closed while the hub is asked adds nothing', async () => {
  const { host, chat, wrapper } = await add(REFERENCE)
  const adding = press('Add')
  wrapper.unmount()
  await adding
  expect([
    useModels().models.some(({ name }) => name === REFERENCE),
    chat.selectedModels.llamaCPP,
    requested(host),
  ]).toEqual([false, null, []])
})

test.each([
  'https://huggingface.co/own/new/blob/main/new.gguf',
  'https://hf.co/own/new/resolve/main/new.gguf?download=true',
  'https://huggingface.co/own/new?show_file_info=new.gguf',
])('the address that a browser shows will do: %s', async (address) => {
  const { ai, wrapper } = await add(address)
  await press('Add')
  expect([useModels().models.at(-1)?.name, ai.requests.length, wrapper.emitted('close')]).toEqual([REFERENCE, 1, [[]]])
})

// Karvex takes a whole repository, so `own/int4` with its two parts is valid once `/tree/main` is
// gone. The chat runs on llamaCPP, so the new model is not selected for karvex either.
test('a model for another backend is added, and the chat keeps its own', async () => {
  const { chat, wrapper } = await add('https://huggingface.co/own/int4/tree/main')
  await press('Karvex')
  await press('Add')
  expect([useModels().models.at(-1)?.type, chat.backend, chat.selectedModels.karvex, wrapper.emitted('close')]).toEqual(
    ['karvex', 'llamaCPP', null, [[]]],
  )
})

// `asked` counts requests to the backend. The first three fail the local checks and cost none:
// `own/new` has two parts where llamaCPP needs at least three and a `.gguf` ending. The last
// passes them and is refused only by the lookup.
test.for([
  {
    reference: 'own/new',
    exists: true,
    message: 'This is not the name of a model. Write it as in the example.',
    asked: 0,
  },
  {
    reference: 'https://huggingface.co/own/new/tree/main/Q4_K_M',
    exists: true,
    message: 'This is not the name of a model. Write it as in the example.',
    asked: 0,
  },
  { reference: 'own/known/known.gguf', exists: true, message: 'This model is already in the list.', asked: 0 },
  { reference: REFERENCE, exists: false, message: 'This repository was not found. Check the spelling.', asked: 1 },
])('$reference is refused: $message', async ({ reference, exists, message, asked }) => {
  const { ai, wrapper } = await add(reference, { exists })
  await press('Add')
  expect([text()?.includes(message), ai.requests.length, wrapper.emitted('close'), useModels().models.length]).toEqual([
    true,
    asked,
    undefined,
    1,
  ])
})

// The reference is invalid on purpose: the message shows that an attempt was made, with no need
// for a lookup. A held key repeats its keydown, which must do nothing until the key has been let
// go.
test('Enter adds the model, but not the Enter that opened the dialog and is still held', async () => {
  await add('own/new')
  const tried = []
  for (const [event, repeat] of [
    ['keydown', true],
    ['keyup', false],
    ['keydown', false],
  ] as const) {
    fieldOf('Hugging Face repository').dispatchEvent(new KeyboardEvent(event, { key: 'Enter', repeat }))
    await flushPromises()
    tried.push(text()?.includes('This is not the name of a model. Write it as in the example.'))
  }
  expect(tried).toEqual([false, false, true])
})

// Without services the addition throws, and the catch in `add` reports it under this code. The
// dialog doesn't close.
test('a failure leaves everything as it was typed', async () => {
  const { wrapper } = await add(REFERENCE, { answers: { getServices: () => [] } })
  await press('Add')
  expect([useErrors().lastError?.code, wrapper.emitted('close')]).toEqual(['model/add-failed', undefined])
})

/* Correcting and deleting */

test('corrections are kept while the row is only read anew', async () => {
  await openChatWindow()
  const capabilities = { supportsToolCalling: true, supportsVision: false }
  const wrapper = mount(EditModelCapabilitiesDialog, {
    attachTo: document.body,
    props: { entry: modelEntry('x', { capabilities, inferenceDefaults: { topK: 20 }, llamaCppArgs: '-fa' }) },
  })
  await flushPromises()
  await press('Tool calls')
  // A new object with equal capabilities, but without the defaults and arguments. A form that
  // started over with each new entry would have tool calls switched on again when saving.
  await wrapper.setProps({ entry: modelEntry('x', { capabilities }) })
  await press('Save')
  expect(wrapper.emitted('save')).toEqual([[{ supportsVision: false }]])
})

test('before a deletion the user reads what goes, what that gives, and who still needs it', async () => {
  await openChatWindow({
    models: [
      { name: 'own/a', type: 'llamaCPP' },
      { name: 'own/e', type: 'embedding', backend: 'llamaCPP' },
    ],
  })
  // 1536 bytes are 1.5 KB. The folder `e` has no known size, so it shows a dash and adds nothing
  // to the space freed.
  const wrapper = mount(DeleteModelDialog, {
    attachTo: document.body,
    props: {
      entries: [
        modelEntry('a', { sizeBytes: 1536, absolutePath: '/m/a' }),
        modelEntry('e', { useCase: 'embedding', isDirectory: true, absolutePath: '/m/e' }),
        modelEntry('v', { requiredBy: ['Draft', 'HD'], absolutePath: '/m/v' }),
      ],
    },
  })
  await flushPromises()
  for (const part of [
    'a (file, 1.5 KB)',
    '/m/a',
    'e (folder, —)',
    'Space freed: 1.5 KB',
    'v — Needed by Draft, HD',
    'chat settings: a, e',
  ]) {
    expect(text()).toContain(part)
  }
  // With the focus on Cancel, an Enter pressed at once deletes nothing.
  expect(document.activeElement?.textContent.trim()).toBe('Cancel')
  await press('Delete permanently')
  // `emitted()` also holds native events such as the click, hence the partial match.
  expect(wrapper.emitted()).toMatchObject({ confirm: [[]] })
})
