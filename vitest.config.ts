import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

/**
 * Room for a machine that is busy with something else; a test that hangs still ends. What a test waits for gets less, so
 * that the test can say what didn't come.
 */
const patience = { testTimeout: 20_000, hookTimeout: 20_000, expect: { poll: { timeout: 15_000 } } }
const setupFiles = ['tests/endOfWorker.ts']

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          include: ['src/{common,main,shell}/**/*.test.ts', 'scripts/**/*.test.ts', 'tests/services/**/*.test.ts'],
          ...patience,
          setupFiles,
        },
      },
      {
        plugins: [vue()],
        test: {
          name: 'window',
          environment: 'happy-dom',
          include: ['src/window/**/*.test.ts'],
          ...patience,
          setupFiles: ['src/window/testing/partTexts.ts'],
        },
      },
      {
        test: {
          name: 'e2e',
          environment: 'node',
          include: ['tests/e2e/**/*.test.ts'],
          fileParallelism: false,
          ...patience,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          setupFiles,
        },
      },
    ],
  },
})
