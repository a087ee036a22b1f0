import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src/window',
  base: './',
  plugins: [vue()],
  build: { outDir: '../../dist/window', emptyOutDir: true, target: 'chrome130' },
})
