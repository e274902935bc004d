/** Patterns for comments and strings of each language, in which brackets are ignored. */
const slashComments = /\/\/.*|\/\*[^]*?\*\//
/**
 * A line break ends the match, so an unclosed quote can't swallow the following lines.
 */
const doubleQuoted = /"(?:\\[^]|[^"\\\n])*"/
const singleQuoted = /'(?:\\[^]|[^'\\\n])*'/
/**
 * Holds a single character or escape, so that 'a' is skipped but the lifetime in Rust's <'a>
 * doesn't start a string.
 */
const letter = /'(?:\\(?:u\{?[\da-fA-F]+\}?|[^])|[^'\\\n])'/
const tripleQuoted = /"""[^]*?"""/

const cLike = [slashComments, doubleQuoted, letter]
const uncounted: Record<string, RegExp[]> = {
  '.py': [
    /#.*/,
    /[rRbBfFuU]*(?:"""(?:\\[^]|[^\\])*?"""|'''(?:\\[^]|[^\\])*?''')/,
    doubleQuoted,
    singleQuoted,
  ],
  '.css': [/\/\*[^]*?\*\//, /url\([^)"']*\)/, doubleQuoted, singleQuoted],
  '.scss': [slashComments, /url\([^)"']*\)/, doubleQuoted, singleQuoted],
  '.less': [slashComments, /url\([^)"']*\)/, doubleQuoted, singleQuoted],
  '.go': [slashComments, /`[^`]*`/, doubleQuoted, letter],
  '.rs': [slashComments, /\br(#*)"[^]*?"\1/, /b?"(?:\\[^]|[^"\\])*"/, letter],
  '.java': [slashComments, tripleQuoted, doubleQuoted, letter],
  '.kt': [slashComments, tripleQuoted, doubleQuoted, letter],
  '.cs': [slashComments, tripleQuoted, /\$?@\$?"(?:""|[^"])*"/, doubleQuoted, letter],
  '.swift': [slashComments, tripleQuoted, doubleQuoted],
  '.c': cLike,
  '.h': cLike,
  '.cpp': cLike,
  '.cc': cLike,
  '.hpp': cLike,
}

const pairs = [
  ['{', '}', '花括号'],
  ['(', ')', '括号'],
  ['[', ']', '方括号'],
] as const

/** Finds unbalanced brackets, in languages for which there is no parser. */
export function findUnbalanced(extension: string, text: string): string[] {
  const skipped = uncounted[extension]
  if (!skipped || hasBranches(extension, text)) return []
  // The leftmost match wins, so a quote in a comment opens no string. At the same position the
  // earlier pattern wins, so triple quotes must precede double ones. The \1 of Rust's raw strings
  // counts groups in the joined pattern, so no pattern before it may capture.
  const code = text.replace(new RegExp(skipped.map(({ source }) => source).join('|'), 'g'), '')
  return pairs.flatMap(([open, close, name]) => {
    // Each split gives one part more than there are brackets, which cancels out: two { and one }
    // give 3 - 2 = 1, so a } is missing. Only numbers are compared, not order.
    const difference = code.split(open).length - code.split(close).length
    if (difference === 0) return []
    return `${name}不平衡：缺少 ${difference > 0 ? close : open}（差值 ${difference}）`
  })
}

/** Whether a file has preprocessor branches, each of which may open the same bracket. */
function hasBranches(extension: string, text: string): boolean {
  return /^\.(?:c|h|cc|cpp|hpp|cs)$/.test(extension) && /^\s*#\s*(?:else|elif)\b/m.test(text)
}
