import JSZip from 'jszip'
import { escapeXml } from '../edit/XmlEdits'
import { IndexedList } from './IndexedList'
import type { Workbook } from './sheet'
import { sheetXml } from './sheetXml'
import { attributes, Styles } from './Styles'

const main = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const relations = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const packages = 'http://schemas.openxmlformats.org/package/2006'
const types = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** A part of the file, which other parts refer to by its id. */
interface Part {
  id: string
  path: string
  type: string
  relation: string
  xml: string
}

/** Creates the .xlsx file of a workbook. */
export async function packWorkbook(
  { title, sheets }: Workbook,
  onProgress: (text: string) => void = () => {},
): Promise<Uint8Array> {
  const lists = { styles: new Styles(), texts: new IndexedList() }
  const sheetParts = sheets.map((sheet, index): Part => {
    const number = index + 1
    onProgress(`处理工作表 ${number}/${sheets.length}: ${sheet.name}`)
    const path = `worksheets/sheet${number}.xml`
    return bookPart(`rId${number}`, path, 'worksheet', sheetXml(sheet, lists))
  })
  onProgress('保存 Excel 文件...')
  const texts = lists.texts.all.map((text) => `<si><t xml:space="preserve">${escapeXml(text)}</t></si>`)
  const parts = [
    ...sheetParts,
    bookPart('styles', 'styles.xml', 'styles', lists.styles.xml()),
    bookPart('texts', 'sharedStrings.xml', 'sharedStrings', `<sst xmlns="${main}">${texts.join('')}</sst>`),
  ]
  const book: Part = {
    id: 'rId1',
    path: 'xl/workbook.xml',
    type: `${types}.sheet.main+xml`,
    relation: `${relations}/officeDocument`,
    xml: bookXml(sheets, sheetParts),
  }
  const properties: Part = {
    id: 'rId2',
    path: 'docProps/core.xml',
    type: 'application/vnd.openxmlformats-package.core-properties+xml',
    relation: `${packages}/relationships/metadata/core-properties`,
    xml: propertiesXml(title),
  }

  const file = new JSZip()
  const put = (path: string, xml: string) =>
    file.file(path, `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${xml}`)
  const inBook = parts.map((part) => ({ ...part, path: `xl/${part.path}` }))
  put('[Content_Types].xml', typesXml([book, properties, ...inBook]))
  put('_rels/.rels', relationsXml([book, properties]))
  put('xl/_rels/workbook.xml.rels', relationsXml(parts))
  for (const { path, xml } of [book, properties, ...inBook]) put(path, xml)
  return file.generateAsync({ type: 'uint8array', compression: 'DEFLATE' })
}

const bookPart = (id: string, path: string, kind: string, xml: string): Part => ({
  id,
  path,
  type: `${types}.${kind}+xml`,
  relation: `${relations}/${kind}`,
  xml,
})

function bookXml(sheets: Workbook['sheets'], parts: Part[]): string {
  const list = sheets.map(
    ({ name }, index) => `<sheet${attributes({ name, sheetId: index + 1, 'r:id': parts[index]!.id })}/>`,
  )
  // Each page repeats the header.
  const titles = sheets.flatMap(({ name, header }, index) =>
    header
      ? `<definedName name="_xlnm.Print_Titles" localSheetId="${index}">'${escapeXml(name.replaceAll("'", "''"))}'!$1:$1</definedName>`
      : [],
  )
  const names = titles.length > 0 ? `<definedNames>${titles.join('')}</definedNames>` : ''
  // Some formulas are stored without results, so Excel calculates when it opens the file.
  return `<workbook xmlns="${main}" xmlns:r="${relations}"><sheets>${list.join('')}</sheets>${names}<calcPr calcId="171027" fullCalcOnLoad="1"/></workbook>`
}

function propertiesXml(title: string): string {
  const created = new Date().toISOString().replace(/\.\d+/, '')
  return `<cp:coreProperties xmlns:cp="${packages}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:creator>Quorvel AI</dc:creator><dc:title>${escapeXml(title)}</dc:title><dcterms:created xsi:type="dcterms:W3CDTF">${created}</dcterms:created></cp:coreProperties>`
}

function relationsXml(parts: Part[]): string {
  const list = parts.map(
    ({ id, relation, path }) => `<Relationship${attributes({ Id: id, Type: relation, Target: path })}/>`,
  )
  return `<Relationships xmlns="${packages}/relationships">${list.join('')}</Relationships>`
}

function typesXml(parts: Part[]): string {
  const list = parts.map(
    ({ path, type }) => `<Override${attributes({ PartName: `/${path}`, ContentType: type })}/>`,
  )
  return `<Types xmlns="${packages}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${list.join('')}</Types>`
}
