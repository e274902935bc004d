/** Models give content under names of their own, which would be lost without a word. */
export function unreadMembers(given: object, read: readonly string[]): string[] {
  return Object.entries(given)
    .filter(([name, value]) => !read.includes(name) && holdsContent(value))
    .map(([name]) => name)
}

function holdsContent(value: unknown): boolean {
  if (typeof value === 'object' && value !== null) return Object.values(value).some(holdsContent)
  return typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')
}

/** So many that each can still be mended, and so few that none is lost where a long result is cut. */
const mostNotes = 100
const longestNote = 200

/**
 * What the model reads of a finished document: first what is not as it was asked, which must not be overlooked.
 * @param advice what to do about the notes
 */
export function resultMessage(lines: string[], notes: string[], advice = ''): string {
  if (notes.length === 0) return lines.join('\n\n')
  const more = notes.length - mostNotes
  const told = notes.slice(0, mostNotes).map((note) => `- ${cut(note)}`)
  if (more > 0) told.push(`- 另有 ${more} 处类似问题`)
  return [`⚠️ 与要求不同之处：\n${told.join('\n')}${advice && `\n${advice}`}`, ...lines].join('\n\n')
}

function cut(note: string): string {
  return note.length > longestNote ? `${note.slice(0, longestNote)}…` : note
}
