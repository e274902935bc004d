import { readNumberFormat } from './readNumberFormat'

const aligns = ['left', 'center', 'right'] as const
const borders = ['thin', 'medium', 'thick'] as const

/** A cell as the model describes it, when it is more than a value. */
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
  /** None at all when false; thin when left out. */
  border?: (typeof borders)[number] | false
}

export interface Cell extends CellStyle {
  value?: string | number | boolean
  formula?: string
  /** What the formula gives; undefined where that is uncertain. */
  result?: number | string | boolean | { error: string }
  /** Whether the formula calculates with whole ranges. */
  isArray?: boolean
  /** What its number counts, where it was written with the number. */
  unit?: string
  /** Whether it was given as a plain value. */
  isPlain: boolean
}

const members = [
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
/** Excel repairs a file with a longer text. */
const longestText = 32_767

/** Takes a cell in any form that a model gives it; throws with what is wrong. */
export function readCell(given: unknown): Cell {
  if (typeof given !== 'object' || given === null) return { ...readContent(given), isPlain: true }
  const spec = given as CellSpec
  if (Array.isArray(given) || !Object.keys(spec).some((key) => members.includes(key)))
    throw new Error('单元格应为文本、数字，或含 value / formula 的对象')
  const hasFormula = typeof spec.formula === 'string' && spec.formula.trim() !== ''
  return {
    ...(hasFormula ? { formula: spec.formula } : readContent(spec.value)),
    ...readStyle(spec),
    isPlain: false,
  }
}

function readContent(value: unknown): Pick<Cell, 'value' | 'formula'> {
  if (value === undefined || value === null || value === '') return {} // formulas take an empty cell for 0
  if (typeof value !== 'string' && typeof value !== 'number' && typeof value !== 'boolean')
    throw new Error('value 应为文本、数字或布尔值')
  if (typeof value === 'number' && !Number.isFinite(value)) throw new Error('数字超出了范围')
  if (typeof value === 'string' && value.length > longestText)
    throw new Error(`文本过长（${value.length} 字），每个单元格最多 ${longestText} 字`)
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

/** Six digits are red, green and blue; eight begin with how opaque the colour is. */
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
