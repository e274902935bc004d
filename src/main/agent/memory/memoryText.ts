/** Two texts that differ only in case, blanks and punctuation mean the same. */
export function normalizeMemoryText(text: string): string {
  return text.toLowerCase().replace(/[\s，。！？、：；,.!?;:（）()【】[\]"'“”‘’\-_]/g, '')
}

/** What a goal is about, for finding others like it. */
export function extractGoalKeywords(text: string): string[] {
  return keywordsOf(text, 4).slice(0, 12)
}

/** What a lesson is about: longer pieces, so that fewer lessons fit by chance. */
export function extractKeywords(text: string): string[] {
  return keywordsOf(text, 6).slice(0, 20)
}

/** Latin words first, then Chinese text in pieces of a fixed length, since it has no blanks. */
function keywordsOf(text: string, pieceLength: number): string[] {
  const words = text.toLowerCase().match(/[a-z][a-z0-9_-]{2,}/g) ?? []
  const pieces = (text.match(/[\u4e00-\u9fa5]{2,}/g) ?? []).flatMap(
    (run) => run.match(new RegExp(`.{2,${pieceLength}}`, 'g')) ?? [],
  )
  return [...new Set([...words, ...pieces])]
}
