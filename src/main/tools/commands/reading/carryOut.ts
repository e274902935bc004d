/*
 * Keeps track of what a shell call changes for the commands after it: the current folder,
 * variables, arguments and newly created folders. The changes are written to the given scope and
 * file records, so calls must be passed in execution order. Calls that return undefined, such as
 * `source` and `git`, may have changed this state as well.
 */
import type { LineFiles } from './words/LineFiles'
import type { ShellScope } from './words/ShellScope'
import { nothing, plainWord, unknownValue, type ShellValue, type ShellWord } from './words/ShellWord'

const mostLines = 1000

interface Surroundings {
  scope: ShellScope
  input: ShellValue | undefined
  files: LineFiles
  home: string
}

/** Calls that change what a shell knows. Answers what they print; nothing for other programs. */
export function carryOut(
  name: string,
  args: ShellWord[],
  { scope, input, files, home }: Surroundings,
): ShellValue | undefined {
  // A lone `-` is an operand, not an option. `/d` is a switch of the Windows `cd`.
  const operands = args.filter(({ text }) => text === '-' || !/^-|^\/d$/i.test(text))
  const hasFolder = (path: string) => files.hasFolder(path)
  switch (name) {
    case 'cd':
    case 'chdir':
    case 'set-location':
      // Without an operand, `cd` goes to the home folder.
      scope.change(operands.length > 0 ? operands : [plainWord(home, '~')], hasFolder)
      return nothing
    case 'pushd':
      if (operands.length > 0) scope.change(operands, hasFolder)
      return nothing
    case 'popd':
      scope.change([plainWord('-')], () => true)
      return nothing
    case 'set': {
      const end = args.findIndex(({ text }) => text === '--')
      // Only the words after `--` become arguments, so `set -- a b` makes "a" the first one.
      if (end >= 0) scope.args = args.slice(end + 1)
      return nothing
    }
    case 'shift':
      scope.args = scope.args.slice(1)
      return nothing
    case 'read':
    case 'mapfile':
    case 'readarray':
      for (const { text } of operands) scope.set(text, linesOf(input ?? unknownValue))
      return nothing
    case 'source':
    case '.':
      if (args[0]?.text.endsWith('/activate')) scope.set('VIRTUAL_ENV', [args[0]])
      return undefined
    case 'mkdir':
      files.noteFolders(operands, scope.folders)
      return nothing
    case 'git':
      // Later commands can enter the new folder, although it doesn't exist yet during the
      // analysis.
      if (args[0]?.text === 'clone') files.noteFolders([clonedTo(operands)], scope.folders)
      return undefined
    default:
      return undefined
  }
}

/** A loop reads one line after another. */
function linesOf(value: ShellValue): ShellValue[] {
  const lines = value.text.split('\n', mostLines + 1).filter(Boolean)
  // More than 1000 non-empty lines are replaced by one unknown value, which limits the work for
  // loops.
  return lines.length > mostLines ? [unknownValue] : lines.map((text) => ({ ...value, text }))
}

function clonedTo([, from, to]: readonly ShellWord[]): ShellWord {
  // The first operand, "clone", is skipped. Without a target, the name comes from the source:
  // "team/app.git" loses everything up to the last slash or colon, then ".git", and leaves "app".
  return to ?? plainWord(from?.text.replace(/^.*[/:]|\.git$/g, '') ?? '')
}
