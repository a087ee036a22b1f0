#!/usr/bin/env node
/**
 * Stands in for the Python of ComfyUI's environment: it starts the program beside this file for `main.py`, and answers
 * the question for GPUs with the lines in FAKE_TORCH_DEVICES, such as "0|Example GPU|1234"; without any there are none.
 */
const [script, ...rest] = process.argv.slice(2)
if (script === 'main.py') {
  // Nothing else waits for what it loads.
  const { startFakeComfyUi } = await import('./comfyui.js')
  await startFakeComfyUi(rest)
} else if (script === '-c' && rest[0].includes('torch')) {
  const devices = (process.env.FAKE_TORCH_DEVICES ?? '').split('\n').filter(Boolean)
  if (rest[0].includes('xpu')) console.log(`DEVICE_COUNT=${devices.length}`)
  console.log(devices.join('\n'))
}
