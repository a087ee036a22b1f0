import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin, type Rolldown } from 'vite'

/**
 * What the window opens with, in three scripts that the browser compiles side by side. More would cost more than they save:
 * each request goes through the main process.
 */
const firstScripts: Rolldown.CodeSplittingGroup[] = [
  { name: 'framework', tags: ['$initial'], test: /node_modules/, priority: 3 },
  { name: 'stores', tags: ['$initial'], test: /src.(common|window.(store|lib|i18n|parts))/, priority: 2 },
  { name: 'window', tags: ['$initial'], priority: 1 },
]
/** What nearly every later part needs. */
const controls = { name: 'controls', test: /node_modules.(reka-ui|@floating-ui|@vueuse|@lucide)/ }

/** Whatever is in the first scripts is waited for at every start. */
const FIRST_SCRIPTS_KB = 450
const LATER_LIBRARIES = /node_modules.(reka-ui|zod|ai|marked)\b/

/** The letters of the first view. */
const FIRST_FONT = /sofia-sans-latin-wght-normal/

const openQuickly: Plugin = {
  name: 'open-quickly',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle = {} }) {
      const font = Object.keys(bundle).find((name) => FIRST_FONT.test(name))
      const preload = { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `./${font}` }
      return {
        // Drawing what is there before them would hold them up.
        html: html.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
        tags: font ? [{ tag: 'link', attrs: preload, injectTo: 'head' }] : [],
      }
    },
  },
  generateBundle: {
    // After Vite's own plugins, which put lines before the code.
    order: 'post',
    handler(_options, bundle) {
      // The developers' page brings a main process that only pretends, and nobody waits for it.
      if (!('index.html' in bundle)) return
      const first = Object.values(bundle)
        .filter((file) => file.type === 'chunk')
        .filter((chunk) => firstScripts.some(({ name }) => name === chunk.name))
      const tooEarly = first.flatMap(({ moduleIds }) => moduleIds).find((id) => LATER_LIBRARIES.test(id))
      if (tooEarly) this.error(`The window would open later for ${tooEarly}: import what needs it with import()`)
      const size = first.reduce((sum, { code }) => sum + code.length, 0) / 1000
      if (size > FIRST_SCRIPTS_KB) this.error(`The window's first scripts have ${size} KB, of ${FIRST_SCRIPTS_KB}`)
      // With this first line Chromium compiles all functions of a script while it arrives, beside the page's own thread, and not
      // when they are called, which is while the user waits. It pays for the views, which run nearly all of theirs; for the
      // others it costs more than it saves where the computer has two cores.
      for (const chunk of first) {
        if (chunk.name === 'window') chunk.code = `//# allFunctionsCalledOnLoad\n${chunk.code}`
      }
    },
  },
}

export default defineConfig({
  root: 'src/window',
  base: './',
  // No component here or in a library is written with options, so Vue's support for them stays out of the first scripts.
  define: { __VUE_OPTIONS_API__: 'false' },
  plugins: [vue(), openQuickly],
  // Read as one text: the interface texts would otherwise be a thousand variables.
  json: { namedExports: false, stringify: true },
  build: {
    outDir: '../../dist/window',
    emptyOutDir: false,
    target: 'chrome130',
    chunkSizeWarningLimit: Infinity,
    rolldownOptions: { output: { codeSplitting: { groups: [...firstScripts, controls] } } },
  },
})
