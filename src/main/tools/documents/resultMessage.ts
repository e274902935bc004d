/**
 * Returns the names of properties that the tool doesn't read but that have content, so that the model can be told.
 */
export function unusedFieldsOf(given: object, read: readonly string[]): string[] {
  return Object.entries(given)
    .filter(([name, value]) => !read.includes(name) && holdsContent(value))
    .map(([name]) => name)
}

function holdsContent(value: unknown): boolean {
  if (typeof value === 'object' && value !== null) return Object.values(value).some(holdsContent)
  return typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')
}

/** Limits the number of notes, so that they aren't lost where long results are cut. */
const maxNotes = 100
const maxNoteLength = 200

/**
 * Returns the result text for the model. Differences from the request come first, so that they aren't overlooked.
 * @param advice how to fix the differences
 */
export function resultMessage(lines: string[], notes: string[], advice = ''): string {
  if (notes.length === 0) return lines.join('\n\n')
  const more = notes.length - maxNotes
  const listed = notes.slice(0, maxNotes).map((note) => `- ${cut(note)}`)
  if (more > 0) listed.push(`- 另有 ${more} 处类似问题`)
  return [`⚠️ 与要求不同之处：\n${listed.join('\n')}${advice && `\n${advice}`}`, ...lines].join('\n\n')
}

function cut(note: string): string {
  return note.length > maxNoteLength ? `${note.slice(0, maxNoteLength)}…` : note
}
