/*
 * Finds command texts that other programs run on the side. A program definition with its own
 * `commands` function answers alone, and sed goes through a small script parser. Otherwise the
 * values of command options, named by the definition or the `options` table, come first, followed
 * by texts matched word by word for tar, the ssh family and programs with a shell escape such as
 * vim.
 */
import type { GivenCommand } from '../programs/Program'
import { programOf } from '../programs/programs'
import { optionValues, readOptions } from './words/readOptions'
import type { ShellWord } from './words/ShellWord'

/** Options whose value is executed as a command. */
const options: Record<string, string> = {
  tar: '--to-command --use-compress-program -I --rsh-command --info-script --new-volume-script',
  rsync: '-e --rsh',
  split: '--filter',
  sort: '--compress-program',
  zip: '-TT --unzip-command',
  script: '-c --command',
  flock: '-c --command',
  env: '-S --split-string',
}

/** Returns the commands in the options and scripts of other programs, as in `git -c alias.x='!rm a'`. */
export function givenCommands(name: string, args: readonly ShellWord[]): GivenCommand[] {
  const words = args.map(({ text }) => text)
  const { commands, commandOption } = programOf(name)?.runs ?? {}
  if (commands) return commands(words)
  if (name === 'sed' || name === 'gsed') return sedScripts(args).flatMap(sedCommands)
  // The definition's `commandOption` wins over the table. `Object.hasOwn` keeps a program called
  // `constructor` from picking up an inherited property instead of a string.
  const valued = commandOption ?? (Object.hasOwn(options, name) ? options[name] : undefined)
  const texts = valued ? optionValues(readOptions(args, { valued }), valued).map(({ text }) => text) : []
  const inner = words.flatMap((word) => {
    if (name === 'tar') return /^(?:--checkpoint-action=)?exec=([^]*)$/.exec(word)?.[1] ?? []
    if (/^(?:ssh|scp|sftp)$/.test(name))
      return /^(?:-o)?(?:Proxy|Local)Command[= ]([^]*)$/i.exec(word)?.[1] ?? []
    if (/^(?:vim?|nvim|ex|gdb|sqlite3)$/.test(name))
      return /^(?:\+|:)?(?:\\?!|shell |\.shell |\.system )([^]*)$/.exec(word)?.[1] ?? []
    return []
  })
  return [
    ...texts.map((text) => ({ text, isHidden: name === 'tar' && /\s|sh$/.test(text) })),
    ...inner.map((text) => ({ text, isHidden: !name.startsWith('s') || name === 'sqlite3' })),
  ]
}

function sedScripts(args: readonly ShellWord[]): string[] {
  // The options with a value are listed so that `sed -l 5 p` yields `p` as the script, not `5`.
  const given = readOptions(args, { valued: '-e --expression -f --file -l' })
  const named = optionValues(given, '-e --expression')
  return (named.length > 0 ? named : given.operands.slice(0, 1)).map(({ text }) => text)
}

const sedAddress =
  /^[\s;{}]*(?:(?:\d+(?:~\d+)?|\$|\/(?:\\.|[^\\/])*\/I?)(?:\s*,\s*(?:[+~]?\d+|\$|\/(?:\\.|[^\\/])*\/I?))?)?\s*!?\s*/
const sedSubstitution = /^s(.)((?:\\[^]|(?!\1)[^\\])*)\1((?:\\[^]|(?!\1)[^\\])*)\1([\w]*)/

/** Returns the commands in a sed script. The command `e` and the flag `e` of a substitution execute text. */
function sedCommands(script: string): GivenCommand[] {
  const found: GivenCommand[] = []
  // Each round drops at least one character, so malformed scripts end the loop too. For `1e
  // ls\np`, the address `1` goes first, `ls` is recorded, and the text up to the line break is
  // skipped, which leaves `p` for the next round.
  for (let rest = script; rest.trim();) {
    rest = rest.replace(sedAddress, '')
    const substitution = sedSubstitution.exec(rest)
    if (substitution?.[4]?.includes('e')) found.push({ text: substitution[3] ?? '', isHidden: true })
    const line = /^e\b\s*([^\n]*)/.exec(rest)
    if (line) found.push({ text: line[1] ?? '', isHidden: true })
    rest = rest.slice(substitution?.[0].length ?? 1)
    // A substitution was cut off by its exact length, because its text may contain `;` or `}`,
    // where other commands are taken to end.
    if (!substitution) rest = rest.replace(/^[^;\n}]*/, '')
  }
  return found
}
