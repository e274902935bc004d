const escape = '\u001b'
const bell = '\u0007'
const terminalMarks = [
  `${escape}\\[[0-9;]*[A-Za-z]`,
  `${escape}\\][0-9;]*${bell}`,
  `${escape}\\][0-9;]*${escape}\\\\`,
  `${escape}[=<>]`,
  '[\\u0000-\\u0008\\u000b\\u000c\\u000e-\\u0019]',
].map((pattern) => new RegExp(pattern, 'g'))

/** Removes colour codes and other control sequences from a program's output. */
export function cleanTerminalOutput(text: string): string {
  return terminalMarks.reduce((cleaned, mark) => cleaned.replace(mark, ''), text)
}
