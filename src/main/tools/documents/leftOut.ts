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

const mostNotes = 10

/** The first of the notes for the model, and how many there are beyond. */
export function firstNotes(notes: string[]): string[] {
  const more = notes.length - mostNotes
  return more > 0 ? [...notes.slice(0, mostNotes), `另有 ${more} 处类似问题`] : notes
}
