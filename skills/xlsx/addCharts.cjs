// Adds native charts to a sheet of an .xlsx file. SKILL.md shows how it is called.
const { readFileSync, writeFileSync } = require('node:fs')
const { posix } = require('node:path')
const JSZip = require('jszip')

const office = 'http://schemas.openxmlformats.org'
const linkTypes = `${office}/officeDocument/2006/relationships`
const namespaces = `xmlns:a="${office}/drawingml/2006/main" xmlns:c="${office}/drawingml/2006/chart" xmlns:r="${linkTypes}" xmlns:xdr="${office}/drawingml/2006/spreadsheetDrawing"`
const colors = ['1F4E79', 'ED7D31', '70AD47', 'FFC000', '5B9BD5', '7F7F7F']

/**
 * Each chart is `{ type, title, categories, series, at }`: type is "column", "bar", "line" or "pie", `series` maps names
 * to ranges such as "汇总!B2:B9", and `at` is the upper left cell. `min` is where the axis of the values begins.
 */
module.exports = async function addCharts(file, sheetName, charts) {
  const zip = await JSZip.loadAsync(readFileSync(file))
  const read = async (path) => (await zip.file(path)?.async('string')) ?? ''
  const linksOf = (part) => posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`)
  const sheet = elements(await read('xl/workbook.xml'), 'sheet').find(
    (each) => valueOf(each, 'name') === escape(sheetName),
  )
  if (!sheet) throw new Error(`没有工作表「${sheetName}」`)
  const links = elements(await read(linksOf('xl/workbook.xml')), 'Relationship')
  const target = valueOf(
    links.find((each) => valueOf(each, 'Id') === valueOf(sheet, 'r:id')),
    'Target',
  )
  const sheetPart = posix.resolve('/xl', target).slice(1)
  const sheetXml = await read(sheetPart)
  if (/<drawing\b/.test(sheetXml))
    throw new Error(`工作表「${sheetName}」里已经有图，请把图表放到另一个工作表`)

  let types = ''
  const create = (kind, type, xml) => {
    let number = 1
    while (zip.file(`xl/${kind}s/${kind}${number}.xml`)) number++
    const path = `xl/${kind}s/${kind}${number}.xml`
    zip.file(path, xml)
    types += `<Override PartName="/${path}" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`
    return path
  }
  const link = async (part, kind, targets) => {
    const known = elements(await read(linksOf(part)), 'Relationship')
    const added = targets.map(
      (path, at) => `<Relationship Id="chart${at}" Type="${linkTypes}/${kind}" Target="/${path}"/>`,
    )
    zip.file(
      linksOf(part),
      `<Relationships xmlns="${office}/package/2006/relationships">${[...known, ...added].join('')}</Relationships>`,
    )
  }
  const parts = charts.map((chart) => create('chart', 'drawingml.chart', chartXml(chart)))
  const drawing = create(
    'drawing',
    'drawing',
    `<xdr:wsDr ${namespaces}>${charts.map(frameXml).join('')}</xdr:wsDr>`,
  )
  await link(drawing, 'chart', parts)
  await link(sheetPart, 'drawing', [drawing])
  const next =
    /<(?:legacyDrawing|picture|oleObjects|controls|webPublishItems|tableParts|extLst)\b|<\/worksheet>/
  zip.file(sheetPart, sheetXml.replace(next, `<drawing xmlns:r="${linkTypes}" r:id="chart0"/>$&`))
  zip.file('[Content_Types].xml', (await read('[Content_Types].xml')).replace('</Types>', `${types}</Types>`))
  writeFileSync(file, await zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' }))
}

const elements = (xml, name) => xml.match(new RegExp(`<${name}\\b[^>]*>`, 'g')) ?? []
const valueOf = (element, name) => new RegExp(`\\s${name}="([^"]*)"`).exec(element)?.[1]
const escape = (text) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

function frameXml({ at }, index) {
  const [, letters, row] = /^([A-Z]+)(\d+)$/.exec(at)
  const column = [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
  const corner = (name, x, y) =>
    `<xdr:${name}><xdr:col>${x}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${y}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`
  return `<xdr:twoCellAnchor>${corner('from', column, row - 1)}${corner('to', column + 8, Number(row) + 15)}
<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${index + 2}" name="图表 ${index + 1}"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr>
<xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm>
<a:graphic><a:graphicData uri="${office}/drawingml/2006/chart"><c:chart r:id="chart${index}"/></a:graphicData></a:graphic>
</xdr:graphicFrame><xdr:clientData/></xdr:twoCellAnchor>`
}

function chartXml({ type, title, categories, series, min }) {
  const isPie = type === 'pie'
  const isLine = type === 'line'
  const fill = (index) => `<a:solidFill><a:srgbClr val="${colors[index % colors.length]}"/></a:solidFill>`
  const look = (index) => `<c:spPr>${isLine ? `<a:ln w="28575">${fill(index)}</a:ln>` : fill(index)}</c:spPr>`
  // Workbooks without a theme have no colours of their own for the parts of a pie.
  const slices = colors.map((_, index) => `<c:dPt><c:idx val="${index}"/>${look(index)}</c:dPt>`).join('')
  const labels = `<c:dLbls>${isPie ? '<c:dLblPos val="outEnd"/>' : ''}<c:showLegendKey val="0"/><c:showVal val="${Number(!isPie && !isLine)}"/><c:showCatName val="0"/><c:showSerName val="0"/><c:showPercent val="${Number(isPie)}"/><c:showBubbleSize val="0"/></c:dLbls>`
  const lists = Object.entries(series).map(
    (
      [name, range],
      index,
    ) => `<c:ser><c:idx val="${index}"/><c:order val="${index}"/><c:tx><c:v>${escape(name)}</c:v></c:tx>
${isPie ? slices : look(index)}${labels}<c:cat><c:strRef><c:f>${escape(categories)}</c:f></c:strRef></c:cat>
<c:val><c:numRef><c:f>${escape(range)}</c:f></c:numRef></c:val>${isLine ? '<c:smooth val="0"/>' : ''}</c:ser>`,
  )
  const axes = '<c:axId val="1"/><c:axId val="2"/>'
  const plot = isPie
    ? `<c:pieChart><c:varyColors val="1"/>${lists.join('')}</c:pieChart>`
    : isLine
      ? `<c:lineChart><c:grouping val="standard"/><c:varyColors val="0"/>${lists.join('')}<c:marker val="1"/>${axes}</c:lineChart>`
      : `<c:barChart><c:barDir val="${type === 'bar' ? 'bar' : 'col'}"/><c:grouping val="clustered"/><c:varyColors val="0"/>${lists.join('')}<c:gapWidth val="80"/>${axes}</c:barChart>`
  const start = min === undefined ? '' : `<c:min val="${Number(min)}"/>`
  const axis = (kind, own, other, position) =>
    `<c:${kind}><c:axId val="${own}"/><c:scaling><c:orientation val="minMax"/>${kind === 'valAx' ? start : ''}</c:scaling><c:delete val="0"/><c:axPos val="${position}"/><c:crossAx val="${other}"/></c:${kind}>`
  const sides = type === 'bar' ? ['l', 'b'] : ['b', 'l']
  return `<c:chartSpace ${namespaces}><c:chart><c:title><c:tx><c:rich><a:bodyPr/><a:p><a:r><a:rPr lang="zh-CN" sz="1400" b="1"/><a:t>${escape(title)}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>
<c:autoTitleDeleted val="0"/><c:plotArea><c:layout/>${plot}${isPie ? '' : axis('catAx', 1, 2, sides[0]) + axis('valAx', 2, 1, sides[1])}</c:plotArea>
${isPie || lists.length > 1 ? '<c:legend><c:legendPos val="b"/><c:overlay val="0"/></c:legend>' : ''}<c:plotVisOnly val="1"/></c:chart></c:chartSpace>`
}
