import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src/window',
  base: './',
  plugins: [vue()],
  // Read as one text: the interface texts would otherwise be a thousand variables.
  json: { namedExports: false, stringify: true },
  build: {
    outDir: '../../dist/window',
    emptyOutDir: true,
    target: 'chrome130',
    chunkSizeWarningLimit: 1000,
    // All that the window starts with in one script and one style sheet: each request goes through the main process.
    rolldownOptions: { output: { codeSplitting: { groups: [{ name: 'window', tags: ['$initial'] }] } } },
  },
})
