import type { Result } from '../../../base/documents/calculation/Calculation'
import { readNumberFormat } from './readNumberFormat'

const aligns = ['left', 'center', 'right'] as const
const borders = ['thin', 'medium', 'thick'] as const

/** A cell with formatting or a formula, as the model describes it. */
interface CellSpec {
  value?: string | number | boolean | null
  formula?: string
  bold?: boolean
  fontSize?: number
  fontColor?: string
  fillColor?: string
  align?: string
  wrap?: boolean
  numberFormat?: string
  textRotation?: number
  border?: boolean | string
}

interface CellStyle {
  font?: { bold?: boolean; size?: number; color?: string }
  fill?: string
  align?: (typeof aligns)[number]
  wrap?: boolean
  rotation?: number
  numberFormat?: string
  /** No border if false; a thin one if undefined. */
  border?: (typeof borders)[number] | false
}

export interface Cell extends CellStyle {
  value?: string | number | boolean
  formula?: string
  /** The result of the formula, or undefined if it can't be calculated. */
  result?: Result
  /** Whether the formula calculates with whole ranges. */
  isArray?: boolean
  /** The unit that was written after the number, if any. */
  unit?: string
  /** Whether the model gave only a value, without formatting. */
  isPlain: boolean
}

const cellFields = [
  'value',
  'formula',
  'bold',
  'fontSize',
  'fontColor',
  'fillColor',
  'align',
  'wrap',
  'numberFormat',
  'textRotation',
  'border',
]
/** The maximum length of a text in Excel. A longer one makes Excel repair the file. */
const maxTextLength = 32_767

/** Converts a cell from any of the forms that models use. Throws an explanation if it is invalid. */
export function readCell(given: unknown): Cell {
  if (typeof given !== 'object' || given === null) return { ...readContent(given), isPlain: true }
  const spec = given as CellSpec
  if (Array.isArray(given) || !Object.keys(spec).some((key) => cellFields.includes(key)))
    throw new Error('单元格应为文本、数字，或含 value / formula 的对象')
  const hasFormula = typeof spec.formula === 'string' && spec.formula.trim() !== ''
  return {
    ...(hasFormula ? { formula: spec.formula } : readContent(spec.value)),
    ...readStyle(spec),
    isPlain: false,
  }
}

function readContent(value: unknown): Pick<Cell, 'value' | 'formula'> {
  if (value === undefined || value === null || value === '') return {} // an empty text would cause errors in formulas, an empty cell counts as 0
  if (typeof value !== 'string' && typeof value !== 'number' && typeof value !== 'boolean')
    throw new Error('value 应为文本、数字或布尔值')
  if (typeof value === 'number' && !Number.isFinite(value)) throw new Error('数字超出了范围')
  if (typeof value === 'string' && value.length > maxTextLength)
    throw new Error(`文本过长（${value.length} 字），每个单元格最多 ${maxTextLength} 字`)
  return { value }
}

function readStyle(spec: CellSpec): CellStyle {
  const size = typeof spec.fontSize === 'number' && spec.fontSize >= 1 && spec.fontSize <= 409
  const hasFont = spec.bold !== undefined || spec.fontSize !== undefined || spec.fontColor !== undefined
  return {
    font: hasFont
      ? { bold: spec.bold, size: size ? spec.fontSize : undefined, color: readColor(spec.fontColor) }
      : undefined,
    fill: readColor(spec.fillColor),
    align: aligns.find((align) => align === spec.align),
    wrap: spec.wrap,
    rotation: isRotation(spec.textRotation) ? spec.textRotation : undefined,
    numberFormat: typeof spec.numberFormat === 'string' ? readNumberFormat(spec.numberFormat) : undefined,
    border: readBorder(spec),
  }
}

/** Converts a colour of six digits (RGB) or eight digits (ARGB) to ARGB. */
function readColor(color: unknown): string | undefined {
  const [, digits] = /^#?([\da-f]{6}|[\da-f]{8})$/i.exec(typeof color === 'string' ? color.trim() : '') ?? []
  return digits && (digits.length === 6 ? `FF${digits}` : digits).toUpperCase()
}

function isRotation(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= -90 && value <= 90
}

function readBorder(spec: CellSpec): CellStyle['border'] {
  if (!('border' in spec)) return undefined
  if (!spec.border) return false
  return borders.find((border) => border === spec.border) ?? 'thin'
}
