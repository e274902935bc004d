import { escapeXml } from '../edit/XmlEdits'
import { IndexedList } from './IndexedList'

export interface Style {
  font?: { bold?: boolean; size?: number; color?: string }
  fill?: string
  border?: string
  numberFormat?: string
  /** The attributes of the element `alignment`. */
  alignment?: Record<string, string>
}

/** The index of the first number format that isn't built in. */
const firstFormat = 164

/** The formats of a workbook's cells, which refer to them by index. */
export class Styles {
  /** Excel measures the widths of columns in digits of the first font. */
  private readonly fonts = new IndexedList(
    '<font><sz val="11"/><color theme="1"/><name val="Calibri"/><family val="2"/></font>',
  )
  private readonly fills = new IndexedList(
    '<fill><patternFill patternType="none"/></fill>',
    '<fill><patternFill patternType="gray125"/></fill>',
  )
  private readonly borders = new IndexedList('<border><left/><right/><top/><bottom/><diagonal/></border>')
  private readonly formats = new IndexedList()
  private readonly cells = new IndexedList('<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>')

  indexOf({ font, fill, border, numberFormat, alignment = {} }: Style): number {
    const sides = ['left', 'right', 'top', 'bottom'].map((side) => `<${side} style="${border}"/>`).join('')
    const parts = {
      numFmtId: numberFormat ? firstFormat + this.formats.indexOf(numberFormat) : 0,
      fontId: font ? this.fonts.indexOf(fontXml(font)) : 0,
      fillId: fill
        ? this.fills.indexOf(
            `<fill><patternFill patternType="solid"><fgColor rgb="${fill}"/></patternFill></fill>`,
          )
        : 0,
      borderId: border ? this.borders.indexOf(`<border>${sides}<diagonal/></border>`) : 0,
    }
    return this.cells.indexOf(
      `<xf${attributes(parts)} xfId="0" applyNumberFormat="1" applyFont="1" applyFill="1" applyBorder="1" applyAlignment="1"><alignment${attributes(alignment)}/></xf>`,
    )
  }

  xml(): string {
    const formats = this.formats.all.map(
      (code, at) => `<numFmt${attributes({ numFmtId: firstFormat + at, formatCode: code })}/>`,
    )
    return `<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main">${[
      listXml('numFmts', formats),
      listXml('fonts', this.fonts.all),
      listXml('fills', this.fills.all),
      listXml('borders', this.borders.all),
      listXml('cellStyleXfs', ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>']),
      listXml('cellXfs', this.cells.all),
      listXml('cellStyles', ['<cellStyle name="Normal" xfId="0" builtinId="0"/>']),
    ].join('')}</styleSheet>`
  }
}

const fontXml = ({ bold, size = 11, color }: NonNullable<Style['font']>): string =>
  `<font>${bold ? '<b/>' : ''}<sz val="${size}"/>${color ? `<color rgb="${color}"/>` : ''}<name val="微软雅黑"/></font>`

/** Returns a list element, or nothing if it is empty. */
export const listXml = (name: string, items: readonly string[]): string =>
  items.length > 0 ? `<${name} count="${items.length}">${items.join('')}</${name}>` : ''

/** Returns the attributes of an XML element, each after a blank. */
export const attributes = (values: Record<string, string | number>): string =>
  Object.entries(values)
    .map(([name, value]) => ` ${name}="${escapeXml(String(value)).replaceAll('"', '&quot;')}"`)
    .join('')
