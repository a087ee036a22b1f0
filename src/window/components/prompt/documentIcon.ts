/*
 * Finds the icon for a file extension: pdf gives File, while one without an entry, such as txt,
 * falls back to FileText.
 */
import { File, FileCode, FileText, FileType } from '@lucide/vue'
import type { Component } from 'vue'
import type { ValidFileExtension } from '../../../common/types/rag.ts'

const ICONS: Partial<Record<string, Component>> = {
  doc: FileType,
  docx: FileType,
  md: FileCode,
  pdf: File,
} satisfies Partial<Record<ValidFileExtension, Component>>

export function documentIcon(type: string): Component {
  return ICONS[type] ?? FileText
}
