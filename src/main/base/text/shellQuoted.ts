const plain = /^[\w./][\w./-]*$/
/** Unix shells. Characters that they treat differently inside quotes are put outside. */
const unixShell = /(?:^|\/)(?:ba|z|da|k|a|fi|c|tc)?sh$/
const windowsShell = /(?:^|[\\/])cmd(?:\.exe)?$/i

/** Quotes any text as one word for a POSIX shell. */
export function shellQuoted(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`
}

/**
 * Quotes a text as one word for this shell. Returns undefined if that isn't possible: a terminal reacts to control
 * characters even inside quotes, and `cmd` to some others.
 */
export function quotedFor(shell: string, text: string): string | undefined {
  if (/\p{Cc}/u.test(text)) return undefined
  if (unixShell.test(shell)) return `'${text.replaceAll(/[\\'!]/g, String.raw`'\$&'`)}'`
  if (windowsShell.test(shell)) return /["%!]|\\$/.test(text) ? undefined : `"${text}"`
  return plain.test(text) ? text : undefined
}
