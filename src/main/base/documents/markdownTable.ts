/** A row of a Markdown table. A bar or a line end inside a cell would end it. */
export const tableRow = (cells: string[]): string =>
  `| ${cells
    .map((cell) =>
      cell
        .trim()
        .replaceAll('|', '\\|')
        .replace(/\s*\n\s*/g, '<br>'),
    )
    .join(' | ')} |`

/** The first row is the head. */
export function markdownTable(rows: string[][]): string {
  const columns = Math.max(0, ...rows.map((row) => row.length))
  const [head = [], ...others] = rows.map((row) => [
    ...row,
    ...new Array<string>(columns - row.length).fill(''),
  ])
  return [head, new Array<string>(columns).fill('---'), ...others].map(tableRow).join('\n')
}
