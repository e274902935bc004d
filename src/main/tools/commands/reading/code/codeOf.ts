import { languageOf, type CodeLanguage } from './codeTokens'
import { hasOption, optionValues, readOptions } from '../words/readOptions'
import type { ShellWord } from '../words/ShellWord'

/** The code that an interpreter runs. */
interface GivenCode {
  language: CodeLanguage
  text?: string
  file?: ShellWord
  /** Whether the code comes from the standard input, because neither `text` nor `file` is given. */
  isInput?: boolean
}

const options: Record<CodeLanguage, { text: string; valued: string }> = {
  script: { text: '-e --eval -p --print', valued: '-r --require --import --loader' },
  python: { text: '-c', valued: '-m -W -X' },
  perl: { text: '-e -E -r', valued: '-I -M' },
  awk: { text: '', valued: '-F -v -f --file' },
}

/** Returns the code that a call runs, as text or as a file. Returns undefined if it runs none. */
export function codeOf(name: string, args: readonly ShellWord[]): GivenCode | undefined {
  const language = languageOf(name)
  if (!language) return undefined
  const { text, valued } = options[language]
  const given = readOptions(args, { valued: `${text} ${valued}`, endsAtOperand: true })
  const [first, ...others] = given.operands
  const texts = optionValues(given, text)
  const imports = language === 'perl' ? optionValues(given, '-M').map(({ text }) => `use ${text};`) : []
  if (texts.length > 0) return { language, text: [...imports, ...texts.map(({ text }) => text)].join('\n') }
  const [module] = language === 'python' ? optionValues(given, '-m') : []
  if (module) return { language, file: { ...module, text: `${module.text.replaceAll('.', '/')}.py` } }
  if (hasOption(given, '-m --version -v -V --help --test --check')) return undefined
  const file = language === 'awk' ? optionValues(given, '-f --file')[0] : first
  if (file && file.text !== '-')
    return first?.text === 'eval' ? { language, text: others[0]?.text } : { language, file }
  return language === 'awk' ? { language, text: first?.text } : { language, isInput: true }
}
