import { languageForFileName } from '../../../../fileTypes/fileTypes'

type WhenContext = Record<string, string | boolean>

export interface ExplorerEntry {
  kind: string
  name: string
  path: string
}

/** Returns the values that an extension's menu condition can use. */
export function explorerContext({ kind, name, path }: ExplorerEntry): WhenContext {
  const isFolder = kind === 'folder'
  return {
    explorerResourceIsFolder: isFolder,
    resourceScheme: 'file',
    resourceFilename: name,
    resourceExtname: isFolder ? '' : `.${name.slice(name.lastIndexOf('.') + 1).toLowerCase()}`,
    resourceLangId: languageForFileName(name),
    resourcePath: path,
  }
}

const key = String.raw`\w+(?:\.\w+)*`

/** The forms of a condition; the first that matches counts. `value` is "" if the key is missing or false. */
const forms: { form: RegExp; holds(value: string, wanted: string): boolean }[] = [
  { form: new RegExp(`^!\\s*(${key})$`), holds: (value) => !value },
  { form: new RegExp(`^(${key})\\s*=~\\s*/(.*)/$`), holds: matches },
  { form: new RegExp(`^(${key})\\s*==\\s*(.*)$`), holds: (value, wanted) => value === unquoted(wanted) },
  { form: new RegExp(`^(${key})\\s*!=\\s*(.*)$`), holds: (value, wanted) => value !== unquoted(wanted) },
  { form: /^(.*)$/, holds: Boolean },
]

/** A pattern with this many steps takes some milliseconds. */
const MAX_STEPS = 1_000_000

function matches(value: string, pattern: string): boolean {
  try {
    return stepsOf(pattern, value.length) <= MAX_STEPS && new RegExp(pattern).test(value)
  } catch {
    return false // invalid pattern
  }
}

/** Estimates how many steps a pattern can take. A malicious extension's pattern could block the page. */
function stepsOf(pattern: string, length: number): number {
  if (/\)[*+{]/.test(pattern)) return Infinity
  const count = (sign: RegExp) => pattern.split(sign).length - 1
  const choices = pattern.split(')').reduce((ways, part) => ways * part.split('|').length, 1)
  return (length + 1) ** (count(/[*+{]/) + 1) * 2 ** count(/(?<!\()\?/) * choices
}

const unquoted = (text: string) => /^'(.*)'$/.exec(text)?.[1] ?? text

/**
 * Returns whether an extension's menu condition is true. "&&"
 * binds tighter than "||"; parentheses aren't supported.
 */
export function evaluateWhenClause(clause: string | undefined, context: WhenContext): boolean {
  if (!clause?.trim()) return true
  return clause.split('||').some((group) => group.split('&&').every((part) => isTrue(part.trim(), context)))
}

function isTrue(condition: string, context: WhenContext): boolean {
  for (const { form, holds } of forms) {
    const [found, name = '', wanted = ''] = form.exec(condition) ?? []
    if (found === undefined) continue
    const value = Object.hasOwn(context, name) ? context[name] : ''
    return holds(String(value || ''), wanted)
  }
  return false
}
