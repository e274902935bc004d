import type { IconName } from '../../../theme/icons'

const icons: Partial<Record<string, IconName>> = {
  craft: 'Hammer',
  plan: 'ClipboardList',
}

/** Tells at a glance how a conversation goes on. */
export const modeIconOf = (mode: string): IconName => icons[mode] ?? 'MessageSquare'
