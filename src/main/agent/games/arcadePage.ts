/**
 * The arcade as one page that needs nothing but the games beside it: it is opened straight from the disk, also while the
 * application is closed, and such a page may not fetch a file. So the games stand in it as data. Names, descriptions and
 * prompts come from models and users, and only ever become text. The page speaks the language of the browser.
 */
import type { Language } from '../../../common/lib/languages.ts'
import texts from './arcadeTexts.json' with { type: 'json' }

/**
 * One card as it stands in the page's data and, for the user's own games, in `library.json` too.
 * The page's script gets nothing else about a game.
 */
export interface ArcadeGame {
  /**
   * For a sample this is also the key under which the script looks for a translated description.
   * Without a match it shows `description`.
   */
  id: string
  name: string
  description: string
  /** Both relative to the page. */
  entry: string
  /**
   * Stored unencoded, like `entry`: the script encodes each path segment itself, so encoding it
   * here would do so twice. Without an icon the card shows a drawn gamepad.
   */
  icon?: string
  createdAt: number
  updatedAt: number
  /**
   * A key of the script's `backends` table shows as its label, so "cloud" reads "Hybrid Cloud";
   * another value shows as it is. A card with none of these three fields gets no info button.
   */
  backend?: string
  startingModel?: string
  initialPrompt?: string
}

/**
 * The two are independent: samples may be missing or all hidden while `isOskir` is true.
 */
interface ArcadeLook {
  isOskir: boolean
  /**
   * Picks both the English lead and the id of its paragraph, so that the translation put in by
   * that id says the same.
   */
  hasSamples: boolean
}

/**
 * English is left out because it stands in the markup and in the script's fallbacks. The keys of a
 * language are element ids, labels of the info panel and ids of samples. The type makes the
 * compiler ask for every other language, in the shape of the German one.
 */
const translations: Record<Exclude<Language, 'en-US'>, typeof texts.de> = texts

/**
 * Builds the whole page as a string and writes nothing; the caller replaces the file. Cards keep
 * the order of `games`.
 */
export function arcadePage(games: ArcadeGame[], { isOskir, hasSamples }: ArcadeLook): string {
  const arcade = isOskir ? 'Oskir Arcade' : 'Arcade'
  const lead = `Games you made with Zembrix${hasSamples ? ', plus a few to start with' : ''}. Click one to play.`
  const data = JSON.stringify(games).replaceAll('<', String.raw`\u003c`)
  // The order matters: the inline script runs as soon as it is parsed and looks up the list and
  // both data elements by id, so they must stand before it. Their JSON type keeps the browser from
  // running them. The page starts in English, and the script then sets `lang` and the translated
  // texts.
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <meta name="color-scheme" content="dark" />
    <title>My ${arcade}</title>
    <style>
      :root {
        --accent: ${isOskir ? '#83b81a' : '#4f8cff'};
      }
${STYLE}    </style>
  </head>
  <body>
    <header>
      <h1>My <b>${arcade}</b></h1>
      <p id="${hasSamples ? 'leadWithSamples' : 'lead'}">${lead}</p>
    </header>
    <main>
      <ul id="games"></ul>
      <p id="empty"${games.length > 0 ? ' hidden' : ''}>No games saved yet — build one in Zembrix's Dodo Rurid.</p>
    </main>
    <script type="application/json" id="library">${data}</script>
    <script type="application/json" id="texts">${JSON.stringify(translations)}</script>
    <script>
${SCRIPT}    </script>
  </body>
</html>
`
}

/**
 * The info panel covers its card, which is why `li` is positioned; the button lies one layer
 * higher, so it can close the panel again. It takes 10 + 32 px from the right edge, and the
 * panel's padding of 48 px keeps text clear of it. At full width 1280 - 64 = 1216 px are left for
 * the grid, which gives four columns of at least 240 px with gaps of 20 px.
 */
const STYLE = `      * {
        box-sizing: border-box;
      }
      [hidden] {
        display: none !important;
      }
      body {
        max-width: 1280px;
        min-height: 100vh;
        margin: 0 auto;
        padding: 56px 32px 72px;
        background: #12161b;
        color: #eef1f4;
        font: 15px/1.45 system-ui, 'Segoe UI', sans-serif;
      }
      h1 {
        margin: 0;
        font-size: 34px;
        font-weight: 650;
        letter-spacing: -0.02em;
        line-height: 1.15;
      }
      h1 b {
        color: var(--accent);
        font-weight: inherit;
      }
      header p,
      #empty {
        margin: 8px 0 0;
        color: #a5b0bb;
      }
      #games {
        display: grid;
        grid-template-columns: repeat(auto-fill, minmax(240px, 1fr));
        gap: 20px;
        margin: 32px 0 0;
        padding: 0;
        list-style: none;
      }
      #games:empty {
        display: none;
      }
      #games li {
        position: relative;
        overflow: hidden;
        border: 1px solid #2b333c;
        border-radius: 6px;
        background: #1a2027;
        transition:
          transform 0.16s ease,
          border-color 0.16s ease;
      }
      #games li:hover {
        border-color: var(--accent);
        transform: translateY(-3px);
      }
      a {
        display: block;
        height: 100%;
        color: inherit;
        text-decoration: none;
      }
      a:focus-visible,
      button:focus-visible {
        outline: 2px solid var(--accent);
        outline-offset: -2px;
      }
      .cover {
        display: grid;
        place-items: center;
        aspect-ratio: 1;
        background: #0c1014 center / cover no-repeat;
        font-size: 64px;
      }
      .about {
        padding: 14px 16px 18px;
      }
      h2 {
        margin: 0;
        overflow-wrap: anywhere;
        font-size: 17px;
        font-weight: 620;
        line-height: 1.25;
      }
      .about p {
        margin: 4px 0 0;
        overflow-wrap: anywhere;
        color: #a5b0bb;
        font-size: 14px;
      }
      button {
        position: absolute;
        z-index: 2;
        top: 10px;
        right: 10px;
        display: grid;
        place-items: center;
        width: 32px;
        height: 32px;
        padding: 0;
        border: 0;
        border-radius: 50%;
        background: #0c1014c7;
        color: #eef1f4;
        cursor: pointer;
      }
      button:hover,
      button[aria-expanded='true'] {
        color: var(--accent);
      }
      .origin {
        position: absolute;
        z-index: 1;
        inset: 0;
        margin: 0;
        padding: 16px 48px 16px 16px;
        overflow: auto;
        background: #12161b;
        cursor: auto;
        font-size: 14px;
      }
      dt {
        color: #a5b0bb;
        font-size: 12px;
      }
      dd {
        margin: 0 0 12px;
        overflow-wrap: anywhere;
        white-space: pre-wrap;
      }
      dd.prompt {
        max-height: 7.5lh;
        overflow: auto;
      }
      @media (max-width: 560px) {
        body {
          padding: 32px 16px 48px;
        }
      }
      @media (prefers-reduced-motion: reduce) {
        #games li {
          transition: none;
        }
        #games li:hover {
          transform: none;
        }
      }
`

/**
 * This is a template literal, so a backslash or `${` added here is consumed before the page sees
 * it. The first wish of the browser that is English or has texts wins: "de-AT" looks for "de",
 * "zh-HK" for "zh-TW". Words from games go through `textContent`; `innerHTML` gets only the two
 * constant drawings. A click on the document closes all panels, so button and panel stop theirs
 * from getting there. The button reads `wasClosed` before `closeAll`, or a second click would open
 * the panel again.
 */
const SCRIPT = `      const languages = JSON.parse(document.getElementById('texts').textContent)
      const language = navigator.languages
        .map((wish) => (/^zh/.test(wish) ? (/TW|HK|MO|Hant/.test(wish) ? 'zh-TW' : 'zh-CN') : wish.split('-')[0]))
        .find((wish) => wish === 'en' || Object.hasOwn(languages, wish)) ?? 'en'
      const texts = languages[language] ?? {}
      document.documentElement.lang = language
      for (const [id, text] of Object.entries(texts)) {
        const place = document.getElementById(id)
        if (place) place.textContent = text
      }

      const games = JSON.parse(document.getElementById('library').textContent)
      const list = document.getElementById('games')
      const backends = { llamaCPP: 'llamaCPP - GGUF', karvex: 'Karvex', cloud: 'Hybrid Cloud' }
      const info =
        '<svg width="18" height="18" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" ' +
        'stroke-linecap="round" aria-hidden="true"><circle cx="12" cy="12" r="10"/><path d="M12 16v-4M12 8h.01"/></svg>'
      const gamepad =
        '<svg width="56" height="56" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.5" ' +
        'stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">' +
        '<rect x="2" y="6" width="20" height="12" rx="6"/><path d="M6 12h4M8 10v4M15 13h.01M18 11h.01"/></svg>'
      const openers = []
      const isSample = (game) => game.entry.startsWith('_arcade-samples/')

      function add(parent, tag, className, text) {
        const element = document.createElement(tag)
        if (className) element.className = className
        if (text) element.textContent = text
        return parent.appendChild(element)
      }

      /* A folder may be called "Game #2". */
      function address(path) {
        return path.split('/').map(encodeURIComponent).join('/')
      }

      function show(opener, isOpen) {
        opener.panel.hidden = !isOpen
        opener.button.setAttribute('aria-expanded', String(isOpen))
      }

      function closeAll() {
        for (const opener of openers) show(opener, false)
      }

      for (const game of games) {
        const card = add(list, 'li')
        const link = add(card, 'a')
        link.href = address(game.entry)
        const cover = add(link, 'div', 'cover')
        if (!game.icon) cover.innerHTML = gamepad
        else cover.style.backgroundImage = 'url("' + address(game.icon) + '")'
        const about = add(link, 'div', 'about')
        add(about, 'h2', '', game.name)
        const description = (isSample(game) && texts[game.id]) || game.description
        if (description) add(about, 'p', '', description)

        const rows = [
          [texts.backend ?? 'Backend', game.backend && Object.hasOwn(backends, game.backend) ? backends[game.backend] : game.backend],
          [texts.model ?? 'Starting Model', game.startingModel],
          [texts.prompt ?? 'Initial Prompt', game.initialPrompt, 'prompt'],
        ].filter((row) => row[1])
        if (rows.length === 0) continue
        const button = add(card, 'button')
        button.type = 'button'
        button.innerHTML = info
        button.title = texts.info ?? 'Generation info'
        button.setAttribute('aria-label', button.title)
        const panel = add(card, 'dl', 'origin')
        for (const [term, value, className] of rows) {
          add(panel, 'dt', '', term)
          add(panel, 'dd', className, value)
        }
        const opener = { button, panel }
        openers.push(opener)
        show(opener, false)
        button.addEventListener('click', (event) => {
          event.stopPropagation()
          const wasClosed = panel.hidden
          closeAll()
          show(opener, wasClosed)
        })
        panel.addEventListener('click', (event) => event.stopPropagation())
      }

      document.addEventListener('click', closeAll)
      document.addEventListener('keydown', (event) => {
        if (event.key === 'Escape') closeAll()
      })
`
