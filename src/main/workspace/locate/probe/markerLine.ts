import { extname } from 'node:path'

export interface MarkerLine {
  /** Where it stands in the text. */
  at: number
  line: string
}

interface Language {
  extensions: RegExp
  /** What has to stay in front. */
  head: RegExp
  write(sign: string): string
}

const languages: Language[] = [
  {
    extensions: /^\.(?:[cm]?[jt]s|[jt]sx)$/,
    head: /^(?:\xEF\xBB\xBF)?(?:#!.*\n)?(?:\s*(?:'use \w+'|"use \w+");?[^\S\n]*\n)*/,
    write: (sign) => `;(process.getBuiltinModule?.("fs") ?? require("fs")).writeFileSync(${sign}, "");\n`,
  },
  {
    extensions: /^\.py$/,
    // Comments, the text that describes the module, and what is imported from the future.
    head: /^(?:\xEF\xBB\xBF)?(?:[^\S\n]*(?:#.*)?\n|[ru]?(?:"""[^]*?"""|'''[^]*?'''|"[^"\n]*"|'[^'\n]*')[^\S\n]*\n|from __future__ import (?:\([^)]*\)|[^\n(]*).*\n)*/i,
    write: (sign) => `open(${sign}, "w").close()\n`,
  },
]

/**
 * A line that makes an empty file, the sign, as soon as the source is loaded: what it printed could be swallowed by a
 * test runner. Nothing for a language that can't say so in one line. The text has one character for each byte.
 */
export function markerLine(path: string, text: string, sign: string): MarkerLine | undefined {
  const language = languages.find(({ extensions }) => extensions.test(extname(path)))
  if (!language) return undefined
  return { at: language.head.exec(text)![0].length, line: language.write(quoted(sign)) }
}

/** Reads the same in both languages, and in every encoding of a source. */
function quoted(text: string): string {
  return JSON.stringify(text).replace(
    /[^ -~]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
}
