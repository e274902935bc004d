import { languageOf } from '../reading/code/codeTokens'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf } from '../reading/words/ShellWord'
import { isFile } from '../../../base/files/fileEntry'

/** Their words are texts or code, which may well hold something like a path. */
const onlyTexts = /^(?:echo|printf|git|gh|[ef]?grep|rg|export|alias|eval|g?sed|su|(?:ba|z|da|k|fi)?sh)$/

/** The absolute paths that a call names in its words, also inside of one as in `-F f=@notes.txt`. */
export function pathsNamedBy({ name, args, redirects, folders }: ShellCommand): string[] {
  const read = redirects.filter(({ operator }) => operator === '<').map(({ target }) => target)
  const words = [...args, ...read].map(({ text }) => text)
  const inside =
    onlyTexts.test(name) || languageOf(name) ? [] : words.flatMap((text) => text.split(/[=@:,;'"()<>\s]+/))
  return [...new Set([...words, ...inside])].flatMap((text) =>
    text.length > 1000 || text.startsWith('//') || text.includes('://')
      ? []
      : placesOf({ text, isPattern: false }, folders),
  )
}

export const environment = '环境变量'

/** What a call hands on when it sends something: the files in its own words, and what its line has read for it before. */
export function contentOf(call: ShellCommand, before: readonly ShellCommand[]): string[] {
  const isFed =
    call.input !== undefined || call.args.some(({ raw, isUnknown }) => isUnknown || /[$`]/.test(raw))
  return [...new Set([...(isFed ? before : []), call].flatMap(filesReadBy))]
}

function filesReadBy(call: ShellCommand): string[] {
  const { name, args } = call
  if (/^(?:env|printenv|set)$/.test(name) && args.length === 0) return [environment]
  const isProgram = languageOf(name) !== undefined || /^(?:ba|z|da|k|fi)?sh$/.test(name)
  return isProgram ? [] : pathsNamedBy(call).filter(isFile)
}
