/** In twentieths of a point: the text of a usual page. */
const usualWidth = 9000

const sides = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
const usualLooks = `<w:tblPr><w:tblW w:w="0" w:type="auto"/><w:tblBorders>${sides
  .map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="auto"/>`)
  .join('')}</w:tblBorders></w:tblPr>`
const usualRow = '<w:tr><w:tc><w:p/></w:tc></w:tr>'

/**
 * The parts of a new Word table with as many columns, which looks like another one.
 * @param model that table
 * @param rows its first two rows
 */
export function tableForm(columns: number, model = '', rows: string[] = []) {
  const looks = /<w:tblPr\b(?:[^>]*\/>|[^]*?<\/w:tblPr>)/.exec(model)?.[0] ?? usualLooks
  const grid = /<w:tblGrid>[^]*?<\/w:tblGrid>/.exec(model)?.[0] ?? ''
  const widths = Array.from(grid.matchAll(/<w:gridCol [^>]*w:w="(\d+)"/g), ([, width]) => Number(width))
  const width = Math.round((widths.reduce((sum, each) => sum + each, 0) || usualWidth) / columns)
  const newGrid = `<w:tblGrid>${`<w:gridCol w:w="${width}"/>`.repeat(columns)}</w:tblGrid>`
  const [head = rowForm(usualRow, columns, width), body = head] = rows.map((row) =>
    rowForm(row, columns, width),
  )
  return { open: `<w:tbl>${looks}${newGrid}`, head, body }
}

/** A row with the looks of another one, but so many equal cells. */
function rowForm(row: string, columns: number, width: number): string {
  const cells = row.match(/<w:tc>[^]*?<\/w:tc>/g) ?? []
  const open = row.slice(0, row.indexOf('<w:tc>'))
  const fresh = Array.from({ length: columns }, (_, index) =>
    (cells[index] ?? cells.at(-1) ?? '<w:tc><w:p/></w:tc>')
      .replace(/<w:(?:gridSpan|vMerge)\b[^>]*\/>/g, '')
      .replace(/<w:tcW\b[^>]*\/>/, `<w:tcW w:w="${width}" w:type="dxa"/>`),
  )
  return `${open}${fresh.join('')}</w:tr>`
}
