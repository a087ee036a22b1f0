import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import { configureComfyUi } from './configure.ts'
import { configureComfyUiManagerSecurityLevel, withSecurityLevel } from './managerSecurity.ts'
import { extraModelPaths } from './modelFolders.ts'

const log = { info: () => {}, warn: () => {}, error: () => {} }

// The three cases are an empty file, an ordinary one, and one with Windows line ends, a stray line
// before the first section and a differently written [Default]. In the last one the default
// section moves to the top, and the stray line and the note are dropped.
test.each([
  ['', '[default]\nsecurity_level = strong\n'],
  [
    '[default]\nPREVIEW_METHOD = auto\nsecurity_level=weak\n\n[other]\nkey = 1\n',
    '[default]\npreview_method = auto\nsecurity_level = strong\n\n[other]\nkey = 1\n',
  ],
  [
    'stray\r\n[first]\r\na=1\r\n\r\n[Default]\r\n; note\r\n[last]\r\nb=2',
    '[default]\nsecurity_level = strong\n\n[first]\na=1\n\n[last]\nb=2\n',
  ],
])('the Manager is locked, and keeps its other settings', (before, after) => {
  expect(withSecurityLevel(before, 'strong')).toBe(after)
})

// The third argument names a folder of the user's own. The settings land there, in the Manager's
// newer and older place alike.
test('the Manager is locked where it reads its settings, also on an installation for all accounts', async () => {
  const [comfyUi, own] = [temporaryFolder(), temporaryFolder()]
  await configureComfyUiManagerSecurityLevel(comfyUi, log, own)
  const locked = '[default]\nsecurity_level = strong\n'
  expect(readTree(own)).toEqual({ '__manager/config.ini': locked, 'default/ComfyUI-Manager/config.ini': locked })
})

test('a ComfyUI that has a folder for the Manager gets no older one, which would pass for an update', async () => {
  // The definition of get_system_user_directory in this file is what tells such a ComfyUI from an
  // older one, so the stub needs nothing else.
  const comfyUi = writeTree(temporaryFolder(), { 'folder_paths.py': 'def get_system_user_directory(name): ...' })
  await configureComfyUiManagerSecurityLevel(comfyUi, log)
  // The complete list of files is compared, because the point is that no
  // user/default/ComfyUI-Manager appears.
  expect(Object.keys(readTree(comfyUi)).toSorted()).toEqual([
    'custom_nodes/ComfyUI-Manager/config.ini',
    'folder_paths.py',
    'user/__manager/config.ini',
  ])
})

test('ComfyUI finds the models beside it', () => {
  // Windows writes the path with backslashes; they are turned so that one expectation fits both
  // systems.
  expect(extraModelPaths().replaceAll('\\', '/')).toContain(
    'zmbx:\n  base_path: ../models/ComfyUI\n  checkpoints: checkpoints\n  loras: |\n    loras\n    lora\n',
  )
})

test('models that people share with other programs are found after an update, too', async () => {
  // Each piece is something that careless splitting into sections would break: a comment at the
  // line's start, an empty line inside a block, a name beyond ASCII, and a quoted name that
  // contains a colon.
  const theirs =
    'other_program:\n  base_path: D:\\Models\n#  is_default: true\n  checkpoints: |\n    a\n\n    b\n' +
    'Übrige:\n  loras: /l\n"on D:":\n  vae: /v\n'
  const file = 'extra_model_paths.yaml'
  // The old zmbx section stands last and without a line end. It has to be replaced by the current
  // one, which comes first, while the other sections keep their exact text.
  const folder = writeTree(temporaryFolder(), { [file]: `# mine\n${theirs}zmbx:\n  base_path: of an older release` })
  // The second round starts from the first one's result, so a section that was added twice or text
  // that shifted would show here. The release name is compared only to tell the rounds apart in a
  // failure.
  for (const release of ['next', 'one after']) {
    await configureComfyUi(folder, 'cpu', log, async () => {})
    expect([release, readTree(folder)[file]]).toEqual([release, extraModelPaths() + theirs])
  }
  // As a power cut leaves it.
  writeTree(folder, { [file]: '\0'.repeat(100) })
  // A file of nothing but NUL characters holds no section worth keeping, so the result is the
  // application's own part alone.
  await configureComfyUi(folder, 'cpu', log, async () => {})
  expect(readTree(folder)[file]).toBe(extraModelPaths())
})

test('only a version that wants the shim gets it, and another build loses it', async () => {
  const marker = 'from comfy.model_management import get_model'
  // The marker is indented by two spaces, and the shim must take over that indentation, or Python
  // would refuse the file.
  const folder = writeTree(temporaryFolder(), { 'comfy/model_management.py': `import torch\n  ${marker}\nend\n` })
  const code = () => readTree(folder)['comfy/model_management.py']
  const shim = `import torch\n  ${marker}\n  from torquex_to_cuda import torquex_init\n  torquex_init()\nend\n`
  await configureComfyUi(folder, 'xpu', log, async () => {})
  // Run twice on purpose: the shim must not be inserted a second time.
  await configureComfyUi(folder, 'xpu', log, async () => {})
  expect(code()).toBe(shim)
  await configureComfyUi(folder, 'cuda', log, async () => {})
  expect(code()).toBe(`import torch\n  ${marker}\nend\n`)
  // Stands for a hijack installation that fails. Where the marker line is present that failure
  // must reach the caller; where it is missing, configuring succeeds all the same.
  const fails = () => Promise.reject(new Error('no address'))
  await expect(configureComfyUi(folder, 'xpu', log, fails)).rejects.toThrow('no address')
  writeTree(folder, { 'comfy/model_management.py': 'new\n' })
  await configureComfyUi(folder, 'xpu', log, fails)
  expect(code()).toBe('new\n')
})

const customNodes = join(import.meta.dirname, '..', '..', '..', '..', '..', 'backends', 'comfyui-deps', 'custom_nodes')

/** What a program of Python writes that uses the shipped nodes. */
function runBesideNodes(program: string): string {
  // The working folder makes the nodes importable for a program given with -c, and -B keeps Python
  // from leaving its cache among the shipped files. Errors are appended to the output, so a
  // traceback appears in the failed comparison.
  const { stdout, stderr } = spawnSync('python3', ['-B', '-c', program], { cwd: customNodes, encoding: 'utf8' })
  return (stdout + stderr).replaceAll('\r\n', '\n')
}

test('a picture that another server makes is given up when its user stops it, and arrives otherwise', () => {
  const program = `
import sys, types
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from threading import Event, Thread
from unittest.mock import MagicMock

class Server(BaseHTTPRequestHandler):
    def do_POST(self):
        if self.path == '/slow':
            Event().wait()
        self.send_response(200)
        self.end_headers()
        self.wfile.write(b'{"data": []}')
    def log_message(self, *_): pass

def stop():
    raise InterruptedError('stopped')

management = types.SimpleNamespace(throw_exception_if_processing_interrupted=stop)
sys.modules.update({name: MagicMock() for name in ['numpy', 'torch', 'PIL']})
sys.modules.update({'comfy': types.ModuleType('comfy'), 'comfy.model_management': management})
from ZavavivEvEvuzud.image_api import post_json

server = ThreadingHTTPServer(('127.0.0.1', 0), Server)
Thread(target=server.serve_forever, daemon=True).start()
address = f'http://127.0.0.1:{server.server_port}'
print(post_json(address + '/quick', {}))
try:
    post_json(address + '/slow', {})
except InterruptedError as error:
    print(error)`
  expect(runBesideNodes(program)).toBe("{'data': []}\nstopped\n")
})

test.runIf(process.platform === 'linux')('the memory of unloaded models goes back to the system', () => {
  // 3000 blocks of 100,000 bytes are about 286 MiB. Each hundredth block stays alive, so the freed
  // memory lies in holes between used blocks and doesn't go back by itself. The second field of
  // statm counts resident pages; with pages of 4 KiB, 256 of them are one MiB.
  const program = `
import sys, types
management = types.SimpleNamespace(soft_empty_cache=lambda: print('tidied up'))
sys.modules['comfy'] = types.SimpleNamespace(model_management=management)
import zmbx_memory

def megabytes():
    return int(open('/proc/self/statm').read().split()[1]) // 256

weights = [b'x' * 100_000 for _ in range(3000)]
kept = weights[::100]
del weights
before = megabytes()
management.soft_empty_cache()
print('freed' if before - megabytes() > 200 else f'{before} MB became {megabytes()} MB')`
  // Both lines are needed: ComfyUI's own soft_empty_cache must still run after zmbx_memory has
  // been imported, and more than 200 MiB must be gone afterwards.
  expect(runBesideNodes(program)).toBe('tidied up\nfreed\n')
})
