/** A row of a Markdown table. A bar or a line end inside a cell would end it. */
const tableRow = (cells: string[]): string =>
  `| ${cells
    .map((cell) =>
      cell
        .trim()
        .replaceAll('|', '\\|')
        .replace(/\s*\n\s*/g, '<br>'),
    )
    .join(' | ')} |`

/** The first row is the head, and as long as the longest: others may be shorter. */
export function markdownTable([head = [], ...others]: string[][]): string {
  const columns = others.reduce((most, { length }) => Math.max(most, length), head.length)
  const whole = [...head, ...new Array<string>(columns - head.length).fill('')]
  return [whole, new Array<string>(columns).fill('---'), ...others].map(tableRow).join('\n')
}
