/** Which language the window speaks. The texts themselves lie in lib/texts.ts, so that they can be read without a store. */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { isOffered, languageFor, languages, type Language } from '../../common/lib/languages.ts'
import type { LocaleSettings } from '../../common/types/settings.ts'
import { demoAwareStorage } from '../lib/storage/demoAwareStorage.ts'
import { addTexts, messages, showLanguage } from '../lib/texts.ts'
import { useErrors } from './errors.ts'

const STORAGE_KEY = 'locale'
const ENGLISH = 'en-US'

/** Each under its own name. */
const names: Record<Language, string> = {
  de: 'Deutsch',
  'en-US': 'English',
  es: 'Español',
  id: 'Bahasa Indonesia',
  it: 'Italiano',
  ja: '日本語',
  ko: '한국어',
  pl: 'Polski',
  th: 'ไทย',
  tr: 'Türkçe',
  vi: 'Tiếng Việt',
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
}
const languageOptions = languages.map((value) => ({ value, name: names[value] }))

/**
 * One file a language for the first view, and one for each part of the window, fetched when it is needed. English comes with
 * the scripts.
 */
const languageFiles = import.meta.glob<Record<string, string>>(['../i18n/**/*.json', '!../i18n/**/en-US.json'], {
  import: 'default',
})

export const useI18N = defineStore('i18n', () => {
  /** Also the locale of dates and ordinals. */
  const langName = ref(ENGLISH)
  /** What presets say comes with each language; English has it in their files. */
  const parts = ['presets']
  /** Changes of language and parts that arrive wait for each other. */
  let lastStep = Promise.resolve()

  function inOrder(step: () => Promise<void>): Promise<void> {
    return (lastStep = lastStep.then(step))
  }

  /** Never rejects: the window mounts after it. */
  async function init(): Promise<void> {
    const { locale, languageOverride } = await readLocaleSettings()
    const wishes = [languageOverride, storedChoice(), languageFor(locale)]
    await show(wishes.find(isOffered) ?? ENGLISH)
  }

  async function changeLanguage(choice: string | { value: string }): Promise<void> {
    const language = typeof choice === 'string' ? choice : choice.value
    if (!isOffered(language)) return
    await show(language)
    // For the dialogs that the main process shows. Its own failures are told by it.
    hostApi.preferences.write('language', { selected: language }).catch(() => {})
  }

  function show(language: string): Promise<void> {
    return inOrder(async () => {
      const tables = await Promise.all([loadTexts(language), ...parts.map((part) => loadTexts(language, part))])
      showLanguage(language === ENGLISH ? null : Object.assign({}, ...tables))
      langName.value = language
      document.documentElement.lang = language
      demoAwareStorage.setItem(STORAGE_KEY, language)
    })
  }

  /** From now on the part's texts are there, in the language of the window. */
  function addPart(part: string, english: Record<string, string>): Promise<void> {
    return inOrder(async () => {
      parts.push(part)
      addTexts(english, await loadTexts(langName.value, part))
    })
  }

  return { state: messages, langName, languageOptions, init, changeLanguage, addPart }
})

async function readLocaleSettings(): Promise<LocaleSettings> {
  try {
    return await hostApi.getLocaleSettings()
  } catch (error) {
    useErrors().report(error, {
      code: 'i18n/locale-unknown',
      category: 'backend',
      severity: 'warning',
      surface: 'silent',
    })
    return { locale: ENGLISH, languageOverride: null }
  }
}

async function loadTexts(language: string, part?: string): Promise<Record<string, string> | null> {
  try {
    return (await languageFiles[`../i18n/${part ? `${part}/` : ''}${language}.json`]?.()) ?? null
  } catch (error) {
    useErrors().report(error, { code: 'i18n/language-unreadable', severity: 'warning', surface: 'silent' })
    return null
  }
}

/** An ephemeral run starts in the user's language and forgets its own changes. */
function storedChoice(): string | null {
  try {
    return demoAwareStorage.getItem(STORAGE_KEY) ?? localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}
