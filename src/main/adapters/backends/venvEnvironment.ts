import { delimiter, join } from 'node:path'

/** What a program needs to run in a virtual environment; some libraries lie in its folders and are found by the path. */
export function venvEnvironment(venv: string, gitDir: string): NodeJS.ProcessEnv {
  const inVenv = ['bin', 'Scripts', join('Library', 'bin')].map((folder) => join(venv, folder))
  return {
    VIRTUAL_ENV: venv,
    PATH: [...inVenv, process.env.PATH, join(gitDir, 'cmd')].filter(Boolean).join(delimiter),
    PYTHONNOUSERSITE: 'true',
    PYTHONIOENCODING: 'utf-8',
    // The user's own modules would take the place of those in the environment.
    PYTHONPATH: undefined,
    PYTHONHOME: undefined,
  }
}
