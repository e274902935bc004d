/*
 * Judges one git call from its words. The global options are read first, so that the first operand
 * is the git command and the rest are its own arguments. Those arguments are then read twice, each
 * time with another list of options that take a value: once for what is lost or sent away, and
 * once for the paths that git writes. The result can hold both kinds of effect.
 */
import { entryAt } from '../../../base/files/fileEntry'
import { hasOption, optionValues, readOptions } from '../reading/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf, type ShellWord } from '../reading/words/ShellWord'
import type { Effect, LastingKind } from './Effect'

/** What a git call loses, sends away, or writes elsewhere. */
export function gitEffects(call: ShellCommand): Effect[] {
  // Reading has to stop at the git command. In `git -C web reset --hard`, `web` belongs to `-C`,
  // `reset` is the command, and `--hard` must stay in `rest` for the next reading.
  const own = readOptions(call.args, {
    valued: '-c -C --git-dir --work-tree --namespace',
    endsAtOperand: true,
  })
  const [command, ...rest] = own.operands
  if (!command) return []
  const kind = lossOf(command.text, rest, call)
  return [...(kind ? [{ kind }] : []), ...writtenBy(command.text, rest, call)]
}

function lossOf(command: string, args: readonly ShellWord[], call: ShellCommand): LastingKind | undefined {
  const given = readOptions(args, { valued: '-m -s --source --pathspec-from-file -o --push-option --expire' })
  const has = (names: string) => hasOption(given, names)
  const [first = '', ...others] = given.operands.map(({ text }) => text)
  // A dry run loses nothing, even with `-f`. `-n` counts as one only for these three commands.
  if (has('--dry-run --help') || (has('-n') && /^(?:clean|push|rm)$/.test(command))) return undefined
  switch (command) {
    case 'reset':
      return has('--hard --merge --keep') ? 'worktree' : undefined
    case 'restore':
      // `--staged` alone changes only the index. Without it, or with `--worktree` as well, files
      // are overwritten.
      return has('-S --staged') && !has('-W --worktree') ? undefined : 'worktree'
    case 'clean':
      return has('-f --force') ? 'worktree' : undefined
    case 'rm':
      return has('-f --force') && !has('--cached') ? 'worktree' : undefined
    case 'switch':
    case 'checkout':
      if (has('-f --force --discard-changes')) return 'worktree'
      // With `-b`, `-B` or `--orphan` the operand names a new branch, so it isn't looked up as a
      // file.
      return command === 'checkout' && !has('-b -B --orphan') && namesFiles(args, call)
        ? 'worktree'
        : undefined
    case 'checkout-index':
      return has('-f --force') ? 'worktree' : undefined
    case 'read-tree':
      return has('-u --reset') ? 'worktree' : undefined
    case 'stash':
      return /^(?:drop|clear)$/.test(first) ? 'repository' : undefined
    case 'branch':
      // `-D` is git's short form of `--delete --force`.
      return has('-D') || (has('-d --delete') && has('-f --force')) ? 'repository' : undefined
    case 'tag':
    case 'update-ref':
    case 'replace':
      return has('-d --delete') ? 'repository' : undefined
    case 'reflog':
      return /^(?:expire|delete)$/.test(first) ? 'repository' : undefined
    case 'gc':
    case 'prune':
      return command === 'prune' || has('--prune') ? 'repository' : undefined
    case 'worktree':
      return first === 'remove' && has('-f --force') ? 'worktree' : undefined
    case 'filter-branch':
    case 'filter-repo':
      return 'repository'
    case 'push': {
      const isForced = has('-f --force --force-with-lease --force-if-includes -d --delete --mirror --prune')
      // `others` leaves out the remote. In `git push origin :old` the refspec `:old` deletes a
      // branch, and `+main` forces one without any option.
      return isForced || others.some((text) => /^[+:]/.test(text)) ? 'push' : undefined
    }
    case 'config': {
      const isElsewhere = has('--global --system')
      // The first operand is the key, so a second one is a new value: `--global user.name` reads,
      // `--global user.name x` writes.
      const isWriting =
        others.length > 0 || given.options.some(({ name }) => /^--(?:unset|add|replace|edit|re)/.test(name))
      return isElsewhere && isWriting && !given.options.some(({ name }) => name.startsWith('--get'))
        ? 'settings'
        : undefined
    }
    default:
      return undefined
  }
}

/** `git checkout src` does the same as `git checkout -- src`. */
function namesFiles(args: readonly ShellWord[], { folders }: ShellCommand): boolean {
  // A wildcard counts without a lookup. Other words count only if they exist on disk, so a branch
  // with the same name as a folder is taken for files.
  return args.some(
    (word) =>
      word.text === '--' ||
      (!word.text.startsWith('-') &&
        (/[*?]/.test(word.text) || placesOf(word, folders).some((path) => entryAt(path) !== undefined))),
  )
}

/** Where it makes repositories and files. */
function writtenBy(command: string, args: readonly ShellWord[], { folders }: ShellCommand): Effect[] {
  const given = readOptions(args, {
    valued: '-b -o -c -u --output --branch --depth --template --reference -j --jobs --origin',
  })
  const { operands } = given
  // `clone` has the address first, so its folder comes second. `worktree add` and `bundle create`
  // take one path, and the branches or revisions after it must not become targets.
  const made: Record<string, ShellWord[]> = {
    clone: operands.slice(1),
    init: operands,
    worktree: operands[0]?.text === 'add' ? operands.slice(1, 2) : [],
    bundle: operands[0]?.text === 'create' ? operands.slice(1, 2) : [],
  }
  const targets = [
    ...(Object.hasOwn(made, command) ? made[command]! : []),
    ...optionValues(given, '-o --output'),
  ]
  return targets.map((target) => ({ kind: 'write', target, places: placesOf(target, folders) }))
}
