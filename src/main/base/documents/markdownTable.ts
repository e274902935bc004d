/** Formats a row of a Markdown table. Escapes bars and line breaks, which would end a cell. */
const tableRow = (cells: string[]): string =>
  `| ${cells
    .map((cell) =>
      cell
        .trim()
        .replaceAll('|', '\\|')
        .replace(/\s*\n\s*/g, '<br>'),
    )
    .join(' | ')} |`

/** Formats a Markdown table. The first row is the header, which is extended to the length of the longest row. */
export function markdownTable([head = [], ...others]: string[][]): string {
  const columns = others.reduce((most, { length }) => Math.max(most, length), head.length)
  const whole = [...head, ...new Array<string>(columns - head.length).fill('')]
  return [whole, new Array<string>(columns).fill('---'), ...others].map(tableRow).join('\n')
}
