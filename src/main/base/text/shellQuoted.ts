const plain = /^[\w./][\w./-]*$/
/** Of the shells of Unix; what they disagree on within quotes stands outside them. */
const unixShell = /(?:^|\/)(?:ba|z|da|k|a|fi|c|tc)?sh$/
const windowsShell = /(?:^|[\\/])cmd(?:\.exe)?$/i

/** A text as one word of a POSIX shell, whatever it holds. */
export function shellQuoted(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`
}

/**
 * A text as one word of a line that this shell reads. Undefined when it can't be: a terminal acts on control characters
 * whether they are quoted or not, and `cmd` on some others.
 */
export function quotedFor(shell: string, text: string): string | undefined {
  if (/\p{Cc}/u.test(text)) return undefined
  if (unixShell.test(shell)) return `'${text.replaceAll(/[\\'!]/g, String.raw`'\$&'`)}'`
  if (windowsShell.test(shell)) return /["%!]|\\$/.test(text) ? undefined : `"${text}"`
  return plain.test(text) ? text : undefined
}
