/** The text width of a typical page, in twentieths of a point. */
const defaultWidth = 9000

const sides = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
const defaultProperties = `<w:tblPr><w:tblW w:w="0" w:type="auto"/><w:tblBorders>${sides
  .map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="auto"/>`)
  .join('')}</w:tblBorders></w:tblPr>`
const defaultRow = '<w:tr><w:tc><w:p/></w:tc></w:tr>'

/**
 * Returns the XML parts of a new Word table with the given number of columns, formatted like an existing table.
 * @param model the XML of the existing table
 * @param rows its first two rows
 */
export function tableTemplate(columns: number, model = '', rows: string[] = []) {
  const looks = /<w:tblPr\b(?:[^>]*\/>|[^]*?<\/w:tblPr>)/.exec(model)?.[0] ?? defaultProperties
  const grid = /<w:tblGrid>[^]*?<\/w:tblGrid>/.exec(model)?.[0] ?? ''
  const widths = Array.from(grid.matchAll(/<w:gridCol [^>]*w:w="(\d+)"/g), ([, width]) => Number(width))
  const width = Math.round((widths.reduce((sum, each) => sum + each, 0) || defaultWidth) / columns)
  const newGrid = `<w:tblGrid>${`<w:gridCol w:w="${width}"/>`.repeat(columns)}</w:tblGrid>`
  const [head = rowTemplate(defaultRow, columns, width), body = head] = rows.map((row) =>
    rowTemplate(row, columns, width),
  )
  return { open: `<w:tbl>${looks}${newGrid}`, head, body }
}

/** Returns a row with the formatting of an existing row but with equally wide cells. */
function rowTemplate(row: string, columns: number, width: number): string {
  const cells = row.match(/<w:tc>[^]*?<\/w:tc>/g) ?? []
  const open = row.slice(0, row.indexOf('<w:tc>'))
  const fresh = Array.from({ length: columns }, (_, index) =>
    (cells[index] ?? cells.at(-1) ?? '<w:tc><w:p/></w:tc>')
      .replace(/<w:(?:gridSpan|vMerge)\b[^>]*\/>/g, '')
      .replace(/<w:tcW\b[^>]*\/>/, `<w:tcW w:w="${width}" w:type="dxa"/>`),
  )
  return `${open}${fresh.join('')}</w:tr>`
}
