import type JSZip from 'jszip'
import type { Formula } from '../sheets/formulas/FormulaReader'
import { readFormula } from '../sheets/formulas/readFormula'

/** Matches references that can't be checked: to the columns of a table, to another file, or across several sheets. */
const uncheckedReference = /\[|:[\p{L}\p{N}_. ]+'?!/u

/**
 * Returns a function that validates a new formula for an existing workbook and converts it to the form stored in the
 * file.
 */
export async function newFormulas(
  file: JSZip,
  sheets: readonly { name: string }[],
): Promise<(formula: string) => Pick<Formula, 'text' | 'isArray'>> {
  const parts = await Promise.all(
    file.file(/^xl\/(?:workbook|tables\/[^/]+)\.xml$/).map((part) => part.async('string')),
  )
  const tag = /<(?:\w+:)?(?:definedName|table)\s[^>]*?\b(?:displayName|name)="([^"]*)"/g
  const names = new Set(
    parts.flatMap((xml) => Array.from(xml.matchAll(tag), ([, name]) => name!.toLowerCase())),
  )
  const stored = new Map(sheets.map(({ name }) => [name.toLowerCase(), name]))
  return (formula) => {
    if (uncheckedReference.test(formula.replace(/"(?:[^"]|"")*"/g, '')))
      return { text: formula.slice(1), isArray: false }
    try {
      return readFormula(formula, stored, names)
    } catch (error) {
      throw new Error(`没有写入：公式「${formula.slice(0, 60)}」有误：${(error as Error).message}`, {
        cause: error,
      })
    }
  }
}
