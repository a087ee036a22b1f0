/**
 * Finds the packages of an environment whose files aren't what was installed. uv links them from its cache, so what is
 * damaged here is damaged there too, and an installation has to be told which ones to fetch anew.
 */
import { spawnProcessAsync } from '../processes/osProcessHelper.ts'
import type { UvTools } from './uv.ts'
import { previousVenv, venvInterpreterPath, venvIsUsable } from './venv.ts'

const PROGRAM = `
import base64, csv, hashlib
from concurrent.futures import ThreadPoolExecutor
from importlib.metadata import distributions
from sysconfig import get_path

def is_damaged(package):
    for path, digest, size in csv.reader((package.read_text('RECORD') or '').splitlines()):
        kind, _, wanted = digest.partition('=')
        if not wanted or path.endswith('.pyc'):  # Compiled anew at each installation.
            continue
        try:
            with open(package.locate_file(path), 'rb') as content:
                found = hashlib.file_digest(content, kind).digest()
        except OSError:
            return True
        if base64.urlsafe_b64encode(found).decode().rstrip('=') != wanted:
            return True
    return False

packages = list(distributions(path=[get_path('purelib')]))
with ThreadPoolExecutor(4) as pool:
    for package, damaged in zip(packages, pool.map(is_damaged, packages)):
        if damaged:
            print(package.metadata['Name'])
`

/** Also looks at the environment that is just being replaced. None when its Python doesn't run. */
export async function damagedPackages(uv: UvTools, venv: string): Promise<string[]> {
  const present = [venv, previousVenv(venv)].find(venvIsUsable)
  if (!present) return []
  try {
    const output = await spawnProcessAsync(venvInterpreterPath(present), ['-I', '-c', PROGRAM], { signal: uv.signal })
    return output.split(/\r?\n/).filter(Boolean)
  } catch (error) {
    uv.signal?.throwIfAborted()
    uv.log.warn(`The packages in ${present} could not be checked: ${error}`, 'uv.damaged')
    return []
  }
}
