/** Joins table rows that a model has split across two lines. */
export function joinTableRows(table: string): string {
  if (!/[^|\s]\s*\n[^|\n]/.test(table)) return table
  const lines: string[] = []
  for (const line of table.split('\n')) {
    const before = lines.at(-1)?.trimEnd()
    const isIncompleteRow = lines.length > 2 && before?.startsWith('|') && !before.endsWith('|')
    if (isIncompleteRow && line.trim() && !/^\s*\|/.test(line)) lines[lines.length - 1] = before + line.trim()
    else lines.push(line)
  }
  return lines.join('\n')
}
