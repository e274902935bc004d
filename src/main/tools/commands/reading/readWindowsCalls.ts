import { homeFolder } from '../../../base/program/appFolders'
import type { Redirect } from './words/ShellCommand'
import { plainWord, unknownPart, unknownValue, wordOf, type ShellWord } from './words/ShellWord'

/** A program call in a command line for `cmd` or PowerShell. */
interface WindowsCall {
  words: ShellWord[]
  redirects: Redirect[]
  /** Whether its output is passed to the next call. */
  isPiped: boolean
}

interface Dialect {
  blank: RegExp
  end: RegExp
  word: RegExp
  /** Removes quotes and escape characters, and inserts variables. */
  read(raw: string): string
}

const redirect = /(?:[\d*]|&)?(?:>>|>&|>|<)/y

const dialects: Record<'cmd' | 'powershell', Dialect> = {
  cmd: {
    blank: /[ \t\r]+|\^\r?\n/y,
    end: /&&|\|\||[&|()\n]/y,
    word: /(?:"[^"\n]*"?|\^[^]|[^ \t\r\n&|()<>"^])+/y,
    read: (raw) =>
      raw
        .replace(/"([^"]*)"?|\^([^])/g, '$1$2')
        .replace(/%([^%\s]+)%|!(\w+)!/g, (_, a, b) => environment(a ?? b)),
  },
  powershell: {
    blank: /[ \t\r,]+|`\r?\n|#[^\n]*/y,
    end: /&&|\|\||[;&|(){}\n]/y,
    word: /(?:"(?:`[^]|[^"`])*"?|'[^']*'?|`[^]|\$\{[^}]*\}|[^ \t\r\n;&|(){}<>"'`,])+/y,
    read: readPowerShellWord,
  },
}

/** Deletions by methods of .NET, such as `[IO.File]::Delete("a")` and `$_.Delete()`. */
const deletingMethod =
  /\[(?:System\.)?IO\.(?:File|Directory)\]::Delete\(([^(),]*)[^()]*\)|(\$\w+)\.Delete\([^()]*\)/gi
/** Words of PowerShell before a bracket that is not an argument. */
const keyword = /^(?:if|elseif|while|until|for|foreach|switch|function|param|catch)$/i

const loopHeader = /\bfor\s(?:[^%&|()]*\s)?%%?[a-z]\s+in\b/i
/** Matches the variables of `for %f in …`, such as `%f` or `%~nxf`, and those that `tokens=1,2` adds. */
const loopVariable = /%%?(?:~[a-z]*)?[a-z]/gi

/** Splits a command line for a Windows shell into its calls. Blocks and brackets are ignored. */
export function readWindowsCalls(text: string, name: 'cmd' | 'powershell'): WindowsCall[] {
  const line = name === 'cmd' ? text : text.replace(deletingMethod, 'Remove-Item -Recurse $1$2')
  const { blank, end, word, read } = dialects[name]
  const hasLoop = name === 'cmd' && loopHeader.test(line)
  const calls: WindowsCall[] = []
  let call: WindowsCall = { words: [], redirects: [], isPiped: false }
  let operator: string | undefined
  let at = 0
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const found = pattern.exec(line)?.[0]
    at += found?.length ?? 0
    return found
  }
  while (at < line.length) {
    if (take(blank)) continue
    const into = take(redirect)
    if (into) {
      operator = into.replace(/^[\d*]/, '')
      continue
    }
    const ended = take(end)
    if (ended) {
      // The result of an expression is an argument, as in `Remove-Item (Join-Path $a b)`.
      const isArgument = name === 'powershell' && ended === '(' && /[\s$@,]/.test(line[at - 2] ?? '')
      if (isArgument && call.words[0] && !keyword.test(call.words[0].text))
        call.words.push(wordOf(unknownValue))
      calls.push({ ...call, isPiped: ended === '|' })
      call = { words: [], redirects: [], isPiped: false }
      continue
    }
    const raw = take(word) ?? line[at++]!
    const value = hasLoop ? read(raw).replace(loopVariable, unknownPart) : read(raw)
    const text = value.replace(/^~(?=[\\/]|$)/, () => homeFolder())
    const found = wordOf({ text, isPattern: /[*?]/.test(text) }, raw)
    if (operator) call.redirects.push({ operator, target: found })
    else call.words.push(found)
    operator = undefined
  }
  const readWords = (words: ShellWord[]) => {
    const own = withoutHeader(words)
    return name === 'cmd' ? withSeparateWords(own) : own
  }
  return [...calls, call].map(({ words, ...rest }) => ({ ...rest, words: readWords(words) }))
}

/** Matches a command of `cmd` itself, which needs no space after its name, as in `cd..`, `cd\` and `rd/s/q`. */
const builtIn =
  /^@?(cd|chdir|copy|del|dir|echo|erase|md|mkdir|move|pushd|rd|ren|rename|rmdir|type)([./\\].*)?$/is

/** Separates the name and the options of such a command. */
function withSeparateWords(words: ShellWord[]): ShellWord[] {
  const disk = /^@?([a-z]:)$/i.exec(words[0]?.text ?? '')?.[1] // `d:` changes to the folder that is open there
  if (disk) return [plainWord('cd'), plainWord(`${disk}\\`)]
  const [, name, rest] = builtIn.exec(words[0]?.text ?? '') ?? []
  if (!name) return words
  const joined = rest ? [wordOf({ text: rest, isPattern: /[*?]/.test(rest) })] : []
  const args = [...joined, ...words.slice(1)].flatMap((word) =>
    /^(?:\/[a-z]){2,}$/i.test(word.text) ? word.text.match(/\/./g)!.map((text) => plainWord(text)) : [word],
  )
  return [plainWord(name), ...args]
}

/** Returns the command after `if exist x` or `for %i in (…) do`. */
function withoutHeader(words: ShellWord[]): ShellWord[] {
  const [first, ...others] = words.map(({ text }) => text.toLowerCase())
  if (first === 'do' || first === 'else') return words.slice(1)
  if (first !== 'if') return words
  const start = others[0] === 'not' ? 2 : 1
  return words.slice(start + (/==/.test(others[start - 1] ?? '') ? 1 : 2))
}

/** Matches a property, such as `$_.FullName`, which is only read outside quotes. */
const property = /\$\{?(?:env:)?\w+\}?(?:\.\w+)+/gi

function readPowerShellWord(raw: string): string {
  const parts = /'([^']*)'?|"((?:`[^]|[^"`])*)"?|`([^])|[^'"`]+/g
  return raw.replace(parts, (part: string, plain?: string, quoted?: string, escaped?: string) => {
    const fixed = plain ?? escaped
    if (fixed !== undefined) return fixed
    return (quoted ?? part)
      .replace(quoted === undefined ? property : /\$\(.*\)/gs, unknownPart)
      .replace(/\$\{?(env:)?(\w+)\}?/gi, (_, isSet: string | undefined, name: string) => {
        if (/^pwd$/i.test(name)) return '.'
        return isSet || /^home$/i.test(name) ? environment(name) : unknownPart
      })
  })
}

function environment(name: string): string {
  if (/^(?:userprofile|home|homepath|~)$/i.test(name)) return homeFolder()
  if (/^homedrive$/i.test(name)) return ''
  return process.env[name] ?? unknownPart
}
