import { FormulaReader, type Formula } from './FormulaReader'

/** The maximum length of a formula in Excel. A longer one makes Excel repair the file. */
const maxFormulaLength = 8192

const tokens = new RegExp(
  [
    String.raw`(?<blank>\s+)`,
    String.raw`(?<text>"(?:[^"]|"")*")`,
    String.raw`(?<sheet>'(?:[^']|'')+'!|[\p{L}\p{N}_.]+!)`,
    String.raw`(?<fault>#(?:REF!|N\/A|NAME\?|DIV\/0!|VALUE!|NUM!|NULL!))`,
    String.raw`(?<range>\$?[A-Z]{1,3}\$?\d{1,7}(?::\$?[A-Z]{1,3}\$?\d{1,7})?(?![\w.(])|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}(?![\w.(])|\$?\d+:\$?\d+)`,
    String.raw`(?<number>(?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?)`,
    String.raw`(?<call>[\p{L}_][\p{L}\p{N}_.]*\s*\()`,
    String.raw`(?<name>[\p{L}_][\p{L}\p{N}_.]*)`,
    String.raw`(?<operator><=|>=|<>|[-+*/^&=<>:])`,
    String.raw`(?<mark>[%(){},;])`,
  ].join('|'),
  'iuy',
)

/** Full-width characters, as typed on Chinese keyboards, and their replacements. */
const halfWidth: Record<string, string> = {
  '（': '(',
  '）': ')',
  '，': ',',
  '：': ':',
  '；': ';',
  '＋': '+',
  '－': '-',
  '×': '*',
  '÷': '/',
  '“': '"',
  '”': '"',
}

/**
 * Validates a formula and converts it to the form stored in the file. Excel would repair a file with an invalid
 * formula and remove the formula. `sheets` maps the lower-case sheet names to the stored ones; `names` are the names
 * that the workbook defines, in lower case.
 */
export function readFormula(
  given: string,
  sheets: Map<string, string>,
  names?: ReadonlySet<string>,
): Formula {
  const source = toHalfWidth(given.trim().replace(/^=+/, ''))
  if (source.length > maxFormulaLength) throw new Error(`公式过长，最多 ${maxFormulaLength} 个字符`)
  const reader = new FormulaReader(sheets, names)
  tokens.lastIndex = 0
  while (tokens.lastIndex < source.length) {
    const start = tokens.lastIndex
    const match = tokens.exec(source)
    if (!match) throw new Error(`无法识别「${source.slice(start, start + 10)}」`)
    const [kind, text] = Object.entries(match.groups!).find(([, value]) => value !== undefined)!
    reader.take(kind, text)
  }
  return reader.finish()
}

function toHalfWidth(formula: string): string {
  return formula.replace(
    /"(?:[^"]|"")*"|'(?:[^']|'')+'!|[（），：；＋－×÷“”]/g,
    (part) => halfWidth[part] ?? part,
  )
}
