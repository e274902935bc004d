/*
 * Converts LaTeX to MathML by way of the Word formula that docx builds from it. The formula is
 * turned into plain objects, each with an element name as its key, and elementMathMl and rowOf
 * call each other to walk down this tree. At the leaves, textMathMl splits the text into numbers,
 * identifiers and operators. Properties such as brackets or limit positions aren't written
 * themselves but are looked up by valueOf where an element needs them.
 */
import type { IXmlableObject } from 'docx'
import { latexToMath } from 'docx/math'
import { plainLatex } from './plainLatex'

/** Converts LaTeX to MathML. Throws if the LaTeX is invalid. */
export function toMathMl(latex: string): string {
  const parts = latexToMath(plainLatex(latex)).map((part) => part.prepForXml({ stack: [] } as never))
  return `<math>${parts.map((part) => (part ? elementMathMl(part) : '')).join('')}</math>`
}

/** The MathML element for each of Word's formula elements, and the order of its parts. */
const elements: Record<string, [name: string, ...parts: string[]]> = {
  'm:f': ['mfrac', 'm:num', 'm:den'],
  'm:sSub': ['msub', 'm:e', 'm:sub'],
  'm:sSup': ['msup', 'm:e', 'm:sup'],
  'm:sSubSup': ['msubsup', 'm:e', 'm:sub', 'm:sup'],
  'm:limLow': ['munder', 'm:e', 'm:lim'],
  'm:limUpp': ['mover', 'm:e', 'm:lim'],
}

/**
 * Writes one element of the tree. Names in the table above only need their parts reordered, others
 * have a case of their own, and unknown ones are replaced by a row of their children, so that
 * their content isn't lost.
 */
function elementMathMl(element: IXmlableObject): string {
  const [[name = '', content] = []] = Object.entries(element)
  const parts = Array.isArray(content) ? (content as IXmlableObject[]) : []
  // Each part comes back as a single row, because MathML tells the children of a fraction or
  // script apart by position. For a over b, mfrac gets exactly two children, even if a is a long
  // sum.
  const part = (wanted: string) => parts.filter((one) => wanted in one).map((one) => rowOf(one[wanted]))
  const own = (wanted: string) => valueOf(parts, wanted)
  const fixed = elements[name]
  if (fixed) return `<${fixed[0]}>${fixed.slice(1).flatMap(part).join('')}</${fixed[0]}>`
  switch (name) {
    case 'm:r':
      return textMathMl(parts)
    case 'm:rad': {
      // An empty degree is written as an empty row and stands for a square root. In mroot, the
      // degree follows the base.
      const [degree = ''] = part('m:deg')
      return degree === '<mrow></mrow>'
        ? `<msqrt>${part('m:e').join('')}</msqrt>`
        : `<mroot>${part('m:e').join('')}${degree}</mroot>`
    }
    case 'm:nary': {
      const [below = '', above = ''] = [...part('m:sub'), ...part('m:sup')]
      // The limits stand under and over the sign for undOvr, otherwise beside it. An operator
      // without a character is an integral, which is Word's default.
      const frame = own('m:limLoc') === 'undOvr' ? 'munderover' : 'msubsup'
      return `<mrow><${frame}>${operator(own('m:chr') ?? '∫')}${below}${above}</${frame}>${part('m:e').join('')}</mrow>`
    }
    case 'm:acc':
    case 'm:bar':
      return `<mover accent="true">${part('m:e').join('')}${operator(own('m:chr') ?? '¯')}</mover>`
    case 'm:d':
      return `<mrow>${operator(own('m:begChr') ?? '(')}${part('m:e').join('')}${operator(own('m:endChr') ?? ')')}</mrow>`
    case 'm:m':
      return `<mtable>${part('m:mr').join('')}</mtable>`
    case 'm:eqArr':
      return `<mtable>${part('m:e')
        .map((row) => `<mtr><mtd>${row}</mtd></mtr>`)
        .join('')}</mtable>`
    default:
      // Elements ending in Pr hold properties, which would otherwise leave stray empty rows.
      return name.endsWith('Pr') ? '' : rowOf(content)
  }
}

/**
 * Wraps the children in a row. If they are all m:e elements, they are the cells of a matrix row
 * and become table cells instead.
 */
function rowOf(content: unknown): string {
  const parts = Array.isArray(content) ? (content as IXmlableObject[]) : []
  const isTableRow = parts.length > 0 && parts.every((part) => 'm:e' in part)
  if (isTableRow) return `<mtr>${parts.map((part) => `<mtd>${rowOf(part['m:e'])}</mtd>`).join('')}</mtr>`
  return `<mrow>${parts.map(elementMathMl).join('')}</mrow>`
}

/** Returns the value of a property, such as the character of a bracket. */
function valueOf(parts: IXmlableObject[], name: string): string | undefined {
  // Only looks in the direct property elements, not in those of nested formulas, so a bracket
  // doesn't take the character of one inside it.
  for (const [key, properties] of parts.flatMap((part) => Object.entries(part))) {
    if (!key.endsWith('Pr') || !Array.isArray(properties)) continue
    const property = (properties as IXmlableObject[]).find((one) => name in one)?.[name]
    const { _attr: attributes } = (property ?? {}) as { _attr?: Record<string, unknown> }
    if (attributes) return String(attributes['m:val'])
  }
  return undefined
}

const doubleStruck: Record<string, string> = { R: 'ℝ', N: 'ℕ', Z: 'ℤ', Q: 'ℚ', C: 'ℂ', P: 'ℙ' }

function textMathMl(parts: IXmlableObject[]): string {
  // Besides strings, m:t can hold an object with its attributes, which is left out.
  const text = parts
    .flatMap((part) => (Array.isArray(part['m:t']) ? (part['m:t'] as unknown[]) : []))
    .filter((piece) => typeof piece === 'string')
    .join('')
  if (valueOf(parts, 'm:nor')) return `<mtext>${escape(text)}</mtext>`
  if (valueOf(parts, 'm:scr') === 'double-struck') return `<mi>${doubleStruck[text] ?? escape(text)}</mi>`
  // Upright text stays in one piece, so a name like "sin" isn't split into three variables.
  if (valueOf(parts, 'm:sty') === 'p') return `<mi mathvariant="normal">${escape(text)}</mi>`
  // Splits "2x+1.5" into the number 2, the identifier x, the operator + and the number 1.5. White
  // space and ampersands match nothing and are dropped. Only operators need escaping, as the other
  // pieces are digits or letters.
  return Array.from(text.matchAll(/\d+(?:\.\d+)?|\p{L}|[^\s&]/gu), ([piece]) => {
    if (/\d/.test(piece)) return `<mn>${piece}</mn>`
    return /\p{L}/u.test(piece) ? `<mi>${piece}</mi>` : operator(piece)
  }).join('')
}

const operator = (character: string) => `<mo>${escape(character)}</mo>`

/**
 * The ampersand has to be replaced first, or those of the other replacements would be escaped
 * again.
 */
function escape(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
