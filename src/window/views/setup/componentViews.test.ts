/*
 * Checks what the row of a component tells the user: whether it leads to an error log, which
 * problem it names and whether it has a tooltip. Each test puts made-up services behind both the
 * service list and the kernel snapshot, loads them into the store with hydrateFromMain, and then
 * passes the wizard's own rows through backendRowView.
 */
import { expect, test } from 'vitest'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import { useBackendServices } from '../../store/backendServices.ts'
import { useSetupWizard } from '../../store/setup/setupWizard.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { kernelSnapshot } from '../../testing/hostApi.ts'
import { service } from '../../testing/services.ts'
import { backendRowView } from './componentViews.ts'

const errorDetails = { stderr: 'No space left on device' }

// Details alone don't decide: with the same ones a running component leads to the log and an
// installing one doesn't. A failed status is enough by itself.
test.each<[string, Partial<ApiServiceInformation>, boolean]>([
  ['runs', { status: 'running' }, false],
  ['runs on after a failed reinstallation', { status: 'running', errorDetails }, true],
  ['has failed', { status: 'installationFailed' }, true],
  ['is installed again', { status: 'installing', errorDetails }, false],
])('a component that %s leads to its error log when there is one to read', async (_, info, showError) => {
  const services = [service('ai-backend', info)]
  freshWindow({ getServices: () => services, 'kernel:getSnapshot': () => kernelSnapshot({ services }) })
  await useBackendServices().hydrateFromMain()
  const wizard = useSetupWizard()
  expect(wizard.backendRows.map((row) => backendRowView(row, wizard).showError)).toEqual([showError])
})

// From two lines of output the row takes the last one with words in it, behind a prefix that
// depends on the status. A hint replaces both prefix and output, so the "x" isn't seen. While the
// component runs, its details give no problem.
test.each<[string, Partial<ApiServiceInformation>, string | undefined]>([
  [
    'could not be installed',
    { status: 'installationFailed', errorDetails: { stderr: 'Collecting…\nNo space left on device\n' } },
    'Setup failed: No space left on device',
  ],
  ['has advice', { status: 'failed', errorDetails: { stderr: 'x', hint: 'Update the driver.' } }, 'Update the driver.'],
  ['runs', { status: 'running', errorDetails }, undefined],
])('a component that %s says so in its row', async (_, info, problem) => {
  const services = [service('ai-backend', info)]
  freshWindow({ getServices: () => services, 'kernel:getSnapshot': () => kernelSnapshot({ services }) })
  await useBackendServices().hydrateFromMain()
  const wizard = useSetupWizard()
  expect(wizard.backendRows.map((row) => backendRowView(row, wizard).problem)).toEqual([problem])
})

test('every component that can be left out says what it is for', async () => {
  const names = ['home-agent-backend', 'qwen3-tts-backend', 'whisper-backend', 'llamacpp-backend', 'comfyui-backend']
  const services = names.map((name) => service(name as ApiServiceInformation['serviceName']))
  freshWindow({ getServices: () => services, 'kernel:getSnapshot': () => kernelSnapshot({ services }) })
  await useBackendServices().hydrateFromMain()
  const wizard = useSetupWizard()
  const optional = wizard.backendRows.filter(({ isRequired }) => !isRequired)
  // Without this check the next one would also pass on an empty list. Both sides are sorted
  // because the order of the rows doesn't matter here.
  expect(optional.map(({ serviceName }) => serviceName).sort()).toEqual(names.sort())
  expect(optional.filter((row) => !backendRowView(row, wizard).infoTooltip)).toEqual([])
})
