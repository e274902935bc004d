import { toFileName } from '../../shared/text/fileName'

/** What is written from a conversation is named after its title. */
export function titleName(title: string): string {
  return toFileName(title, 50) || '对话'
}

/** The same with the time, so that nothing earlier is replaced. */
export function newName(title: string): string {
  return `${titleName(title)}_${new Date().toISOString().replace(/[:.]/g, '-')}`
}
