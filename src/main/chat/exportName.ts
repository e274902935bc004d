import { toFileName } from '../../shared/text/fileName'

/** Returns a file name based on the title of a conversation. */
export function titleName(title: string): string {
  return toFileName(title, 50) || '对话'
}

/** Returns a unique file name with the current time. */
export function uniqueName(title: string): string {
  return `${titleName(title)}_${new Date().toISOString().replace(/[:.]/g, '-')}`
}
