/*
 * Checks what the application learns from the machine it runs on, using an X server of its own, a
 * fake graphics card tool and a fake model hub. All of these are set up before the start, since
 * the application gets them through its environment and its settings file. One long test then asks
 * for each kind of information through `hostApi`, and finally presses real keys on that screen.
 */
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { encodeGgufMetadata } from '../../src/common/lib/vram/ggufWriter.ts'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import { startGgufHub } from '../fakes/ggufHub.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { hasXServer, startXServer } from '../fakes/xServer.ts'
import { startApp } from './app.ts'

const [SHIFT, ALT, C] = [0xffe1, 0xffe9, 0x63]
/**
 * The start of a GGUF file with just two entries. `arch` below is what the application should read
 * from it, so the two have to change together.
 */
const head = encodeGgufMetadata([
  ['general.architecture', { type: 'string', value: 'llama' }],
  ['llama.block_count', { type: 'u32', value: 28 }],
])
const arch = { architecture: 'llama', blockCount: 28 }

test.skipIf(!hasXServer)(
  "the window sees the graphics card, what fits it, other windows and the camera's keys",
  async () => {
    const screen = await startXServer()
    await screen.open({ title: 'Map of Rome', colour: 0x0040ff, x: 0, y: 0, width: 300, height: 200 })
    // The hub reports 5000 bytes though only the header has content, so the expected
    // `weightsBytes` can come only from the reported size.
    const hub = await startGgufHub({ 'o/r/far.gguf': { size: 5000, front: head } })
    const tools = temporaryFolder()
    await writeFile(
      join(tools, 'voridu-smi'),
      '#!/bin/sh\necho "0, Quorvin Q200, GPU-1, 37, 8192, 24576, 120.50, 2100"\n',
    )
    await chmod(join(tools, 'voridu-smi'), 0o755)
    const app = await startApp({
      env: { DISPLAY: screen.display, PATH: `${tools}:${process.env.PATH}` },
      async prepare({ resources }) {
        // `o---r` is the folder for `o/r`. So `near.gguf` is on the disk, `far.gguf` only on the
        // hub, and `none.gguf` nowhere, which gives null.
        const models = join(resources, 'models', 'LLM', 'ggufLLM', 'o---r')
        await mkdir(models, { recursive: true })
        await writeFile(join(models, 'near.gguf'), head)
        await writeFile(join(resources, 'settings.json'), JSON.stringify({ huggingfaceEndpoint: hub.endpoint }))
      },
    })
    // Registered right after the start, so that a failed expectation below doesn't leave the
    // application running.
    onTestFinished(() => app.stop())
    const { hostApi, page } = app

    expect(await hostApi.getComputeMetrics()).toMatchObject({
      source: 'voridu-smi',
      gpus: [{ name: 'Quorvin Q200', memTotalMiB: 24576 }],
    })
    expect(await hostApi.getComputeMetricsDiagnostics()).toMatchObject({ voridu: { lastOkAt: expect.any(Number) } })
    expect(
      await Promise.all(
        ['o/r/near.gguf', 'o/r/far.gguf', 'o/r/none.gguf'].map((name) => hostApi.getLlamaCppVramInputs(name)),
      ),
    ).toEqual([{ arch, weightsBytes: head.length, mmprojBytes: 0 }, { arch, weightsBytes: 5000, mmprojBytes: 0 }, null])

    const windows = await hostApi.screenshot.listWindows()
    expect(windows.map(({ name }) => name)).toEqual(expect.arrayContaining(['Map of Rome', 'Zembrix']))
    // The id matches no listed window, so the window has to be found by its name.
    expect(await hostApi.screenshot.captureWindow({ id: 'old', name: 'Map of Rome' })).toMatch(
      /^data:image\/png;base64,/,
    )
    await expect(hostApi.screenshot.captureWindow({ id: 'old', name: 'Closed' })).rejects.toThrow(
      'Window "Closed" is no longer available.',
    )

    const presses = () => page.evaluate(() => (globalThis as { presses?: number }).presses)
    expect(
      await page.evaluate(() => {
        const { hostApi } = globalThis as unknown as { hostApi: HostApi }
        const counter = globalThis as { presses?: number }
        counter.presses = 0
        // The listener is in place before the shortcut is registered, so no press can be missed.
        hostApi.cameraCapture.onShortcut(() => void (counter.presses! += 1))
        return hostApi.cameraCapture.registerShortcut()
      }),
    ).toBe(true)
    await screen.press(ALT, SHIFT, C)
    await expect.poll(presses).toBe(1)
    await hostApi.cameraCapture.unregisterShortcut()
  },
)
