/**
 * Finds the packages of an environment whose files aren't what was installed. uv links them from its cache, so what is
 * damaged here is damaged there too, and an installation has to be told which ones to fetch anew.
 */
import { spawnProcessAsync } from '../processes/osProcessHelper.ts'
import type { UvTools } from './uv.ts'
import { venvInterpreterPath, venvIsUsable } from './venv.ts'

const PROGRAM = `
import base64, csv, hashlib
from concurrent.futures import ThreadPoolExecutor
from importlib.metadata import distributions
from sysconfig import get_path

def files_of(package):
    return csv.reader((package.read_text('RECORD') or '').splitlines())

def is_damaged(package):
    for path, digest, size in files_of(package):
        kind, _, wanted = digest.partition('=')
        if not wanted or path.endswith('.pyc'):  # Compiled anew at each installation.
            continue
        try:
            with open(package.locate_file(path), 'rb') as content:
                found = hashlib.file_digest(content, kind).digest()
        except OSError:
            return True
        if kind + '=' + base64.urlsafe_b64encode(found).decode().rstrip('=') not in digests[path]:
            return True
    return False

packages = list(distributions(path=[get_path('purelib')]))
digests = {}  # Two packages can bring the same file, and the last one has written it.
for package in packages:
    for path, digest, size in files_of(package):
        digests.setdefault(path, set()).add(digest)
with ThreadPoolExecutor(4) as pool:
    for package, damaged in zip(packages, pool.map(is_damaged, packages)):
        if damaged:
            print(package.metadata['Name'])
`

/** None when its Python doesn't run. */
export async function damagedPackages(uv: UvTools, venv: string): Promise<string[]> {
  if (!venvIsUsable(venv)) return []
  try {
    const output = await spawnProcessAsync(venvInterpreterPath(venv), ['-I', '-c', PROGRAM], { signal: uv.signal })
    return output.split(/\r?\n/).filter(Boolean)
  } catch (error) {
    uv.signal?.throwIfAborted()
    uv.log.warn(`The packages in ${venv} could not be checked: ${error}`, 'uv.damaged')
    return []
  }
}
