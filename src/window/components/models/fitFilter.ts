import { t } from '../../lib/texts.ts'
import VramChipIcon from '../widgets/VramChipIcon.vue'
import type { ExtraFilter } from './CapabilityFilters.vue'

/** The toggle beside the capabilities that hides what the graphics card is too small for. */
export function fitFilter(active: boolean): ExtraFilter {
  return {
    key: 'fits',
    label: t('VRAM_FIT_FILTER'),
    icon: VramChipIcon,
    active,
    hint: active ? t('VRAM_FIT_FILTER_ON') : t('VRAM_FIT_FILTER_OFF'),
  }
}
