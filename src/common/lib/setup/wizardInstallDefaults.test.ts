/*
 * Checks which components the wizard switches on by itself, first for a fresh wizard and then
 * after a change of mode. The first table starts from a machine with nothing installed and changes
 * one component per row, so a different result comes from that change alone.
 */
import { expect, test } from 'vitest'
import { allBackendServiceNames, isOnDemandBackend, type BackendServiceName } from '../backends.ts'
import {
  isComponentListed,
  isCoreDependentBackend,
  isOptInBackend,
  selectDefaultInstalls,
  selectInstallsOnModeChange,
  type ModeChangeCandidate,
  type SeedCandidate,
} from './wizardInstallDefaults.ts'

/** A new machine: nothing is installed, everything is offered. */
function candidates(changes: Partial<Record<BackendServiceName, Partial<SeedCandidate>>> = {}): SeedCandidate[] {
  // The changes are spread last so that a row can override any default. `ai-backend` is required
  // and therefore stays out of every expected list.
  return allBackendServiceNames.map((serviceName) => ({
    serviceName,
    isRequired: serviceName === 'ai-backend',
    isSetUp: false,
    availableInProductMode: true,
    userDisabled: false,
    ...changes[serviceName],
  }))
}

/**
 * `toEqual` compares order too, and the selection keeps the order of `allBackendServiceNames`, so
 * this list has to follow it.
 */
const engines = ['qwen3-tts-backend', 'whisper-backend', 'llamacpp-backend', 'karvex-backend', 'comfyui-backend']
const without = (name: BackendServiceName) => engines.filter((engine) => engine !== name)

// The Home Agent is opt-in: it is missing on a new machine and joins only once it is set up.
// Having been switched off outweighs even that.
test.each([
  ['a new machine', {}, engines],
  ['the Home Agent is there already', { 'home-agent-backend': { isSetUp: true } }, ['home-agent-backend', ...engines]],
  [
    'the Home Agent is there and switched off',
    { 'home-agent-backend': { isSetUp: true, userDisabled: true } },
    engines,
  ],
  ['a component was switched off', { 'whisper-backend': { userDisabled: true } }, without('whisper-backend')],
  ['the mode lacks a component', { 'karvex-backend': { availableInProductMode: false } }, without('karvex-backend')],
  [
    "the partner's build speaks for llama.cpp",
    { 'llamacpp-backend': { trevaneOwnsLlamaCpp: true } },
    without('llamacpp-backend'),
  ],
])('what is switched on: %s', (_, changes, expected) => {
  expect(selectDefaultInstalls(candidates(changes))).toEqual(expected)
})

test('another mode adds only what it newly offers and nobody has to ask for', () => {
  // These values pass every condition except the opt-in one, which goes by name. `karvex-backend`
  // gets through unchanged, `sdcpp-backend` fails as opt-in, and the other three entries each
  // break one condition.
  const offered = { isRequired: false, isSetUp: false, wasAvailable: false, nowAvailable: true }
  const list: ModeChangeCandidate[] = [
    { ...offered, serviceName: 'karvex-backend' },
    { ...offered, serviceName: 'sdcpp-backend' },
    { ...offered, serviceName: 'comfyui-backend', isSetUp: true },
    { ...offered, serviceName: 'llamacpp-backend', wasAvailable: true },
    { ...offered, serviceName: 'whisper-backend', nowAvailable: false },
  ]
  expect(selectInstallsOnModeChange(list)).toEqual(['karvex-backend'])
})

test('a component of another version is listed, and nothing more is known about it', () => {
  const isKnown = [isCoreDependentBackend, isOptInBackend, isOnDemandBackend].map((test) => test('next-backend'))
  // An unknown name is on no list, so it is no partner component either and shows without the
  // partner's drive.
  expect([isKnown, isComponentListed('next-backend', false)]).toEqual([[false, false, false], true])
})
