/*
 * Simulates the shell built-ins that change folders, variables or arguments, by updating the scope
 * and the known folders it is given. An empty value means that the call is dealt with and prints
 * nothing. Undefined means that the caller still has to treat it as a program, even if its effects
 * were recorded here.
 */
import { programOf } from '../programs/programs'
import type { LineFiles } from './words/LineFiles'
import type { ShellScope } from './words/ShellScope'
import { emptyValue, plainWord, unknownValue, type ShellValue, type ShellWord } from './words/ShellWord'

const maxLines = 1000

interface LineState {
  scope: ShellScope
  input: ShellValue | undefined
  files: LineFiles
  home: string
}

/**
 * Applies the effect of shell built-ins such as `cd` to the analyzed state. Returns their output, or undefined for
 * other programs.
 */
export function applyBuiltin(
  name: string,
  args: ShellWord[],
  { scope, input, files, home }: LineState,
): ShellValue | undefined {
  // Keeps `-`, the previous folder in `cd -`, but drops options and the `/d` of the Windows `cd`.
  const operands = args.filter(({ text }) => text === '-' || !/^-|^\/d$/i.test(text))
  const hasFolder = (path: string) => files.hasFolder(path)
  switch (name) {
    case 'cd':
    case 'chdir':
    case 'set-location':
      scope.changeFolder(operands.length > 0 ? operands : [plainWord(home, '~')], hasFolder)
      return emptyValue
    case 'pushd':
      if (operands.length > 0) scope.changeFolder(operands, hasFolder)
      return emptyValue
    case 'popd':
      // Treated like `cd -`, without checking whether the folder exists.
      scope.changeFolder([plainWord('-')], () => true)
      return emptyValue
    case 'set': {
      const end = args.findIndex(({ text }) => text === '--')
      // `set -- a b` replaces the arguments, while `set -e` leaves them alone.
      if (end >= 0) scope.args = args.slice(end + 1)
      return emptyValue
    }
    case 'shift':
      scope.args = scope.args.slice(1)
      return emptyValue
    case 'read':
    case 'mapfile':
    case 'readarray':
      // Each named variable receives all lines of the input.
      for (const { text } of operands) scope.set(text, linesOf(input ?? unknownValue))
      return emptyValue
    case 'source':
    case '.':
      if (args[0]?.text.endsWith('/activate')) scope.set('VIRTUAL_ENV', [args[0]])
      return undefined
    case 'mkdir':
      files.addFolders(operands, scope.folders)
      return emptyValue
    default:
      files.addFolders(programOf(name)?.changes?.newFolders?.(args) ?? [], scope.folders)
      return undefined
  }
}

/** Returns the lines of a value, because a loop reads them one by one. */
function linesOf(value: ShellValue): ShellValue[] {
  // Splitting stops after 1001 pieces. If all of them have text, the value exceeds the limit and
  // becomes a single unknown one.
  const lines = value.text.split('\n', maxLines + 1).filter(Boolean)
  return lines.length > maxLines ? [unknownValue] : lines.map((text) => ({ ...value, text }))
}
