/** The page that shows every shared widget; for development only. */
import { createApp } from 'vue'
import '../assets/tokens.css'
import '../assets/base.css'
import '../assets/markdown.css'
import '../assets/toast.css'
import Widgets from './Widgets.vue'

document.documentElement.dataset.theme = new URLSearchParams(location.search).get('theme') ?? 'dark'
createApp(Widgets).mount('#app')
freezeStates()

/** Lets `data-as="hover"` (active, focus-visible) show a state without a pointer: each such rule applies to it too. */
function freezeStates(): void {
  for (const sheet of document.styleSheets) {
    const rules = Array.from(sheet.cssRules).filter((rule) => rule instanceof CSSStyleRule)
    for (const { selectorText, style } of rules) {
      const frozen = selectorText.replaceAll(/:(hover|active|focus-visible)\b/g, '[data-as="$1"]')
      if (frozen !== selectorText) sheet.insertRule(`${frozen} { ${style.cssText} }`, sheet.cssRules.length)
    }
  }
}
