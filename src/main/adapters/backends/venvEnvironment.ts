/** What a program needs to run in a virtual environment. */
import { delimiter, join } from 'node:path'

/** The user's own modules would take the place of those in the environment. */
export const OWN_MODULES_ONLY: NodeJS.ProcessEnv = {
  PYTHONNOUSERSITE: 'true',
  PYTHONPATH: undefined,
  PYTHONHOME: undefined,
}

/** PyTorch's threads wait for each other in busy loops, which makes them many times slower while other programs work. */
export function patientThreads(): NodeJS.ProcessEnv {
  return { OMP_WAIT_POLICY: process.env.OMP_WAIT_POLICY || 'PASSIVE' }
}

/** Some libraries lie in the environment's folders and are found by the path. */
export function venvEnvironment(venv: string, gitDir: string): NodeJS.ProcessEnv {
  const inVenv = ['bin', 'Scripts', join('Library', 'bin')].map((folder) => join(venv, folder))
  return {
    VIRTUAL_ENV: venv,
    PATH: [...inVenv, process.env.PATH, join(gitDir, 'cmd')].filter(Boolean).join(delimiter),
    PYTHONIOENCODING: 'utf-8',
    ...OWN_MODULES_ONLY,
    ...patientThreads(),
  }
}
