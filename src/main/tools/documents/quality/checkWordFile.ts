import JSZip from 'jszip'
import { getDocTypeStandard, type WordDefaults } from '../word/docSubTypes'
import type { Findings } from './findings'

/** The supported fonts, each with all names it is known by. */
const fonts = [
  ['Microsoft YaHei', 'YaHei', '微软雅黑'],
  ['SimSun', '宋体'],
  ['FangSong', '仿宋', '仿宋_GB2312'],
  ['SimHei', '黑体'],
]

const plain = (name: string) => name.toLowerCase().replaceAll(' ', '')

export function isNamed(font: string, names: string[]): boolean {
  return names.some((name) => plain(font).includes(plain(name)))
}

const marginTolerance = 144
const sides = { top: '上', bottom: '下', left: '左', right: '右' } as const

/** Compares fonts, sizes, spacing and margins with the standard of the document's type. Most types prescribe none. */
export async function checkWordFile(
  bytes: Uint8Array,
  subType: string | undefined,
  findings: Findings,
): Promise<void> {
  const { label, requireToc, strictHeadingLevel, docxOverrides: standard = {} } = getDocTypeStandard(subType)
  const archive = await JSZip.loadAsync(bytes)
  const read = async (name: string) => (await archive.file(name)?.async('text')) ?? ''
  checkStyles(await read('word/styles.xml'), label, standard, findings)
  const document = await read('word/document.xml')
  checkSpacing(document, label, standard, findings)
  const needsContents = requireToc && strictHeadingLevel
  if (needsContents && !/<w:instrText[^>]*>\s*TOC\s|<w:fldChar[^>]*w:fldCharType="begin"/.test(document))
    findings.add('major', 'DOCX 文件中未找到目录 (TOC) 字段，可能未生成自动目录')
}

function checkStyles(xml: string, label: string, standard: WordDefaults, findings: Findings): void {
  const defaults = xml.slice(Math.max(0, xml.indexOf('<w:rPrDefault')))
  const element = elementOf(defaults, 'w:rFonts')
  const font = attributeOf(element, 'w:eastAsia') || attributeOf(element, 'w:ascii')
  const isUsual = fonts.some((names) => isNamed(font, names))
  if (standard.font && font && !isUsual && !isNamed(font, [standard.font]))
    findings.add('minor', `正文字体为 "${font}"，${label}预期为 "${standard.font}"`)
  const size = numberOf(elementOf(defaults, 'w:sz'), 'w:val')
  if (standard.size && size && size !== standard.size)
    findings.add(
      'major',
      `正文字号为 ${size / 2}pt（${size} half-pt），${label}预期为 ${standard.size / 2}pt`,
    )
}

function checkSpacing(xml: string, label: string, standard: WordDefaults, findings: Findings): void {
  const { lineSpacing, firstLineIndent, pageMargins } = standard
  const isExact = (spacing: string) => /w:lineRule="(?:exact|atLeast)"/.test(spacing) // used for headings, not for body text
  const line = allOf(xml, 'w:spacing')
    .filter((spacing) => !isExact(spacing))
    .map((spacing) => numberOf(spacing, 'w:line'))
    .find(Boolean)
  const lines = (value: number) => `${(value / 240).toFixed(1)} 倍行距（${value} twips）`
  if (lineSpacing && line && line !== lineSpacing)
    findings.add('major', `正文行距为 ${lines(line)}，${label}预期为 ${lines(lineSpacing)}`)
  const indent = allOf(xml, 'w:ind')
    .map((element) => numberOf(element, 'w:firstLine'))
    .find(Boolean)
  if (firstLineIndent && indent && indent !== firstLineIndent)
    findings.add('minor', `首行缩进为 ${indent} twips，预期为 ${firstLineIndent} twips`)
  const margins = elementOf(xml, 'w:pgMar')
  for (const [side, name] of Object.entries(sides) as [keyof typeof sides, string][]) {
    const value = numberOf(margins, `w:${side}`)
    const wanted = pageMargins?.[side]
    if (!wanted || value === undefined || Math.abs(value - wanted) <= marginTolerance) continue
    const inches = (value / 1440).toFixed(2)
    findings.add('minor', `${name}页边距为 ${value} twips（${inches} inch），预期为 ${wanted} twips`)
  }
}

const allOf = (xml: string, name: string): string[] => xml.match(new RegExp(`<${name}\\s[^>]*>`, 'g')) ?? []

const elementOf = (xml: string, name: string): string => allOf(xml, name)[0] ?? ''

const attributeOf = (element: string, name: string): string =>
  new RegExp(`\\s${name}="([^"]*)"`).exec(element)?.[1] ?? ''

function numberOf(element: string, name: string): number | undefined {
  const text = attributeOf(element, name)
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined
}
