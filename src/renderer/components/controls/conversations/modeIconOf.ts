import type { IconName } from '../../../theme/icons'

const icons: Partial<Record<string, IconName>> = {
  craft: 'Hammer',
  plan: 'ClipboardList',
}

/** Returns the icon for a conversation's mode. */
export const modeIconOf = (mode: string): IconName => icons[mode] ?? 'MessageSquare'
