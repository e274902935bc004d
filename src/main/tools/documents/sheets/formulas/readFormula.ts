import { FormulaReader, type Formula } from './FormulaReader'

/** Excel repairs a file with a longer one. */
const longestFormula = 8192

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

/** Written with full-width marks, as Chinese keyboards do. */
const narrow: Record<string, string> = {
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
 * Checks a formula and brings it into the form of the file. A broken one would make Excel repair the file
 * on opening, and leave the formula out. `sheets` leads from the names in lower case to the written ones.
 */
export function readFormula(given: string, sheets: Map<string, string>): Formula {
  const source = withNarrowMarks(given.trim().replace(/^=+/, ''))
  if (source.length > longestFormula) throw new Error(`公式过长，最多 ${longestFormula} 个字符`)
  const reader = new FormulaReader(sheets)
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

function withNarrowMarks(formula: string): string {
  return formula.replace(/"(?:[^"]|"")*"|[（），：；＋－×÷“”]/g, (part) => narrow[part] ?? part)
}
