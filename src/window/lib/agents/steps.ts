/**
 * Steps: prompts that an agent carries out one turn at a time. Lists are values; who edits one gets a new list. The texts
 * of the turns are written for the model and stay English.
 */
import type { AgentTaskStep } from '../../../common/types/agent.ts'

type Steps = readonly AgentTaskStep[]

export function withStepAdded(steps: Steps): AgentTaskStep[] {
  return [...steps, newStep()]
}

/** Behind the step with that id; at the end when there is none. */
export function withStepInserted(steps: Steps, id: string): AgentTaskStep[] {
  const index = steps.findIndex((step) => step.id === id)
  return index < 0 ? withStepAdded(steps) : steps.toSpliced(index + 1, 0, newStep())
}

export function withStepRemoved(steps: Steps, id: string): AgentTaskStep[] {
  return steps.filter((step) => step.id !== id)
}

export function withStepPrompt(steps: Steps, id: string, prompt: string): AgentTaskStep[] {
  return steps.map((step) => (step.id === id ? { ...step, prompt } : step))
}

/** The very same list when there is nowhere to go. */
export function withStepMoved(steps: Steps, id: string, direction: 'up' | 'down'): Steps {
  const from = steps.findIndex((step) => step.id === id)
  const to = direction === 'up' ? from - 1 : from + 1
  const [step, neighbour] = [steps[from], steps[to]]
  return step && neighbour ? steps.with(from, neighbour).with(to, step) : steps
}

/** What is sent: blank steps are none. */
export function stepPrompts(steps: Steps): string[] {
  return steps.map(({ prompt }) => prompt.trim()).filter(Boolean)
}

/** Opens a run; what the user added counts for all of it. */
export function firstStepTurn(userPrompt: string, prompts: readonly string[]): string {
  const request = userPrompt.trim()
  return [
    prompts.length === 1
      ? 'Carry this out in one step:'
      : `Carry this out in ${prompts.length} steps. I will send them one at a time; do only the current one, then stop.`,
    '',
    ...(request
      ? [
          `For this run the user added: "${request}"`,
          'Apply it to every step it is relevant to. Where it conflicts with a step, follow the user.',
          '',
        ]
      : []),
    stepTurn(1, prompts),
  ].join('\n')
}

/** `number` counts from 1. A single step needs none. */
export function stepTurn(number: number, prompts: readonly string[]): string {
  const prompt = prompts[number - 1] ?? ''
  return prompts.length === 1 ? prompt : `Step ${number} of ${prompts.length}: ${prompt}`
}

function newStep(): AgentTaskStep {
  return { id: crypto.randomUUID(), prompt: '' }
}
