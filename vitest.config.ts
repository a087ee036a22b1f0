import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

/** Room for a machine that is busy with something else; a test that hangs still ends. */
const testTimeout = 20_000
const setupFiles = ['tests/endOfWorker.ts']

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          testTimeout,
          setupFiles,
          include: ['src/{common,main,shell}/**/*.test.ts', 'scripts/**/*.test.ts', 'tests/services/**/*.test.ts'],
        },
      },
      {
        plugins: [vue()],
        test: { name: 'window', environment: 'happy-dom', testTimeout, include: ['src/window/**/*.test.ts'] },
      },
      {
        test: {
          name: 'e2e',
          environment: 'node',
          include: ['tests/e2e/**/*.test.ts'],
          fileParallelism: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          setupFiles,
        },
      },
    ],
  },
})
