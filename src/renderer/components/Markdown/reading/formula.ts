import type { TokenizerExtension } from 'marked'

export interface Formula {
  type: 'formula'
  raw: string
  text: string
  /** Whether the formula is on its own line. */
  isDisplay: boolean
  /** Whether the formula's end has not arrived yet. */
  isOpen: boolean
}

const MAX_LENGTH = 3000
/** "[" is included because some models omit the backslash. */
const ends = { $$: '$$', '\\[': '\\]', '[': '\n]' }

/**
 * Finds the first block formula that starts within the first
 * characters of the text. Formulas can't contain blank lines.
 */
export function findFormulaBlock(text: string, maxLength: number): (Formula & { at: number }) | undefined {
  for (const { index: at, 0: head, 1: mark } of text
    .slice(0, maxLength)
    .matchAll(/^ {0,3}(\$\$|\\\[|\[(?=[^\S\n]*(?:\n|$)))/gm)) {
    const [lines = ''] =
      /^(?:[^\n]|\n(?![^\S\n]*\n))*/.exec(text.slice(at + head.length, at + MAX_LENGTH)) ?? []
    const close = ends[mark as keyof typeof ends]
    const end = lines.indexOf(close)
    const rest =
      end < 0 ? undefined : /^[^\S\n]*(?:\n+|$)/.exec(text.slice(at + head.length + end + close.length))
    const isOpen =
      end < 0 && mark !== '[' && at + head.length + lines.trimEnd().length >= text.trimEnd().length
    if ((!rest && !isOpen) || (mark === '[' && !hasCommand(lines.slice(0, end)))) continue
    const raw = isOpen ? text.slice(at) : head + lines.slice(0, end) + close + rest![0]
    return {
      type: 'formula',
      raw,
      text: isOpen ? raw.trim() : lines.slice(0, end).trim(),
      isDisplay: true,
      isOpen,
      at,
    }
  }
  return undefined
}

export const formulaBlock: TokenizerExtension = {
  name: 'formula',
  level: 'block',
  tokenizer(text) {
    const formula = findFormulaBlock(text, 6)
    return formula?.at === 0 ? formula : undefined
  },
}

const inLine = [
  { pattern: /^\\\(([^]{1,2000}?)\\\)/, isDisplay: false },
  { pattern: /^\$(?![\s$])((?:\\[^]|[^\\$`\n]){1,2000}?)(?<!\s)\$(?![\w$({])/, isDisplay: false },
  { pattern: /^\$\$([^$]{1,2000})\$\$/, isDisplay: true },
  { pattern: /^\\\[([^]{1,2000}?)\\\]/, isDisplay: true },
  { pattern: /^\[([^\][\n]{3,2000})\](?![([:])/, isDisplay: true, isBare: true },
]

export const formulaInLine: TokenizerExtension = {
  name: 'formulaInLine',
  level: 'inline',
  tokenizer(text, before): Formula | undefined {
    const isWithinWord = /^[$[]/.test(text) && /\w$/.test(before.at(-1)?.raw ?? '')
    if (isWithinWord || !/^[$\\[]/.test(text)) return undefined
    for (const { pattern, isDisplay, isBare } of inLine) {
      const [raw, formula] = pattern.exec(text) ?? []
      if (raw && formula && (!isBare || hasCommand(formula)))
        return { type: 'formula', raw, text: formula.trim(), isDisplay, isOpen: false }
    }
    return undefined
  },
}

/** A path of Windows. Only names below a drive or server may contain blanks, because formulas do. */
const path = /^(?:(?:[a-z]:|\\\\[\w.-]+)(?:\\[^\\/:*?"<>|{}^]+)+|(?:\.{1,2}|[\w.-]+)(?:\\[\w.-]+)+)\\?$/i

const hasCommand = (text: string) => /\\[a-z]{2,}/i.test(text) && !path.test(text.trim())
