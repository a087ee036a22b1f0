/** ComfyUI's repositories as they lie on a code host, and an installation made of them, for tests of the real service. */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { extraModelPaths } from '../../../src/main/adapters/backends/comfyUi/modelFolders.ts'
import { writeTree } from '../tree.ts'
import { installFakeUv } from '../uv/install.ts'

/** What stands in for Python in ComfyUI's environment. */
export const fakePython = join(import.meta.dirname, 'python.js')

const author = ['-c', 'user.name=Test', '-c', 'user.email=test@localhost', '-c', 'init.defaultBranch=master']

export function git(folder: string, ...args: string[]): string {
  return execFileSync('git', ['-C', folder, ...author, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim()
}

/** A commit with these files, and a tag of that name. */
export function release(folder: string, tag: string, files: Record<string, string>): void {
  writeTree(folder, files)
  git(folder, 'add', '--all')
  git(folder, 'commit', '--quiet', '--message', tag)
  git(folder, 'tag', tag)
}

const comfyFiles = (version: string) => ({
  'main.py': '# started by the environment of the test\n',
  'comfyui_version.py': `__version__ = "${version}"\n`,
  'requirements.txt': 'torch\n',
  'pyproject.toml': `[project]\nname = "ComfyUI"\nversion = "${version}"\n`,
  'comfy/model_management.py': 'import torch\n',
  'custom_nodes/example_node.py.example': '',
  'models/checkpoints/put_checkpoints_here': '',
  'models/loras/put_loras_here': '',
  '.gitignore': '/output/\n/input/\n/user/\n/custom_nodes/*\n!custom_nodes/example_node.py.example\n.venv/\n',
})

/** ComfyUI in two versions, its Manager, and whatever else a test clones, below the folder that stands for the host. */
export function comfyRepositories(host: string, nodes: Record<string, Record<string, string>> = {}): string {
  const repository = (name: string) => {
    const folder = join(host, name)
    mkdirSync(folder, { recursive: true })
    git(folder, 'init', '--quiet')
    return folder
  }
  const comfy = repository('comfyanonymous/ComfyUI')
  release(comfy, 'v0.16.0', comfyFiles('0.16.0'))
  release(comfy, 'v0.17.0', comfyFiles('0.17.0'))
  release(repository('Comfy-Org/ComfyUI-Manager'), 'v3', { 'requirements.txt': 'gitpython\n', '__init__.py': '' })
  for (const [name, files] of Object.entries(nodes)) release(repository(name), 'v1', files)
  return host
}

/** An installed ComfyUI in the application's resources, which its service starts like a real one. */
export function installFakeComfyUi(resources: string): void {
  const folder = join(resources, 'ComfyUI')
  const shipped = join(import.meta.dirname, '../../../backends/comfyui-deps')
  mkdirSync(folder, { recursive: true })
  git(folder, 'init', '--quiet')
  release(folder, 'v0.17.0', comfyFiles('0.17.0'))
  cpSync(join(shipped, 'custom_nodes'), join(folder, 'custom_nodes'), { recursive: true })
  cpSync(join(shipped, 'pyproject.toml'), join(folder, 'pyproject.toml'))
  writeTree(folder, {
    'zmbx-variant.json': '{"variant":"cpu"}',
    '.zmbx-comfyui-deps.json': '{"mode":"locked","revision":"v0.17.0"}',
    'extra_model_paths.yaml': extraModelPaths(),
  })
  installFakeUv(resources).behave({ python: { ComfyUI: fakePython } })
  const sync = ['sync', '--directory', resources, '--project', 'ComfyUI', '--extra', 'cpu']
  execFileSync(join(resources, 'uv.exe'), sync, { stdio: 'pipe' })
}

/** Models by their kind's folder, such as "checkpoints/owner---repository/file.safetensors". */
export function placeComfyModels(resources: string, models: string[]): void {
  for (const model of models) {
    const file = join(resources, 'models', 'ComfyUI', model)
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, '')
  }
}
