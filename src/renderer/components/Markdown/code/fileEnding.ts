const endings: Record<string, string> = {
  bash: 'sh',
  yaml: 'yml',
  rust: 'rs',
  dockerfile: 'Dockerfile',
  makefile: 'Makefile',
}
const known = /^(?:[jt]sx?|py|html|css|json|md|sql|sh|yml|xml|java|go|rs|cpp|c|h|rb|php|swift|kt|scala|lua)$/i

/** Returns the file extension for code in a language. */
export function fileEnding(language: string): string {
  const tag = language.toLowerCase()
  return endings[tag] ?? (known.test(tag) ? tag : language || 'txt')
}
