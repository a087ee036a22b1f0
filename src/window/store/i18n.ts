/** Which language the window speaks. The texts themselves lie in lib/texts.ts, so that they can be read without a store. */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import type { LocaleSettings } from '../../common/types/settings.ts'
import { demoAwareStorage } from '../lib/storage/demoAwareStorage.ts'
import { addTexts, messages, showLanguage } from '../lib/texts.ts'
import { useErrors } from './errors.ts'

const STORAGE_KEY = 'locale'
const ENGLISH = 'en-US'

/** Each under its own name. */
const languageOptions = [
  { value: 'de', name: 'Deutsch' },
  { value: 'en-US', name: 'English' },
  { value: 'es', name: 'Español' },
  { value: 'id', name: 'Bahasa Indonesia' },
  { value: 'it', name: 'Italiano' },
  { value: 'ja', name: '日本語' },
  { value: 'ko', name: '한국어' },
  { value: 'pl', name: 'Polski' },
  { value: 'th', name: 'ไทย' },
  { value: 'tr', name: 'Türkçe' },
  { value: 'vi', name: 'Tiếng Việt' },
  { value: 'zh-CN', name: '简体中文' },
  { value: 'zh-TW', name: '繁體中文' },
]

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
    const wishes = [languageOverride, storedChoice(), locale, locale.split('-')[0]]
    await show(wishes.find(isOffered) ?? ENGLISH)
  }

  async function changeLanguage(choice: string | { value: string }): Promise<void> {
    const language = typeof choice === 'string' ? choice : choice.value
    if (isOffered(language)) await show(language)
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

function isOffered(language: string | null | undefined): language is string {
  return languageOptions.some(({ value }) => value === language)
}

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
