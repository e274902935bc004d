/*
 * Works out from the words of a git call what it would destroy, overwrite or create, without
 * running it. The options before the subcommand are read first. The subcommand and its words then
 * go to separate functions for lasting losses, files in the working tree, commits that a branch
 * loses, new targets and settings, and their results are joined into one list. A call can
 * therefore have several effects: `git reset --hard HEAD~1` restores files and also drops a commit
 * from the branch.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { entryAt } from '../../../../base/files/fileEntry'
import { homeFolder } from '../../../../base/program/appFolders'
import { startsProgram } from '../../../../workspace/trust/settingsWithoutPrograms'
import { type CallOptions, hasOption, optionValues, readOptions } from '../../reading/words/readOptions'
import type { ShellCommand } from '../../reading/words/ShellCommand'
import { placesOf, plainWord, type ShellWord } from '../../reading/words/ShellWord'
import type { Effect, LastingKind } from '../../effects/Effect'

/** Returns the effects of a git call: lost data, pushed data, and files written elsewhere. */
export function gitEffects(call: ShellCommand): Effect[] {
  // Reading ends at the subcommand because letters change their meaning after it: `git -c` gives a
  // setting, while `git switch -c` creates a branch.
  const own = readOptions(call.args, {
    valued: '-c -C --git-dir --work-tree --namespace',
    endsAtOperand: true,
  })
  const [command, ...rest] = own.operands
  if (!command) return []
  const [workTree] = optionValues(own, '--work-tree')
  // File effects are resolved against the given working tree. `changedSettings` gets the original
  // call instead, because the settings of the repository don't move with that option.
  const here = workTree ? { ...call, folders: placesOf(workTree, call.folders) } : call
  // Without this list, values would count as operands: in `git restore --source HEAD~1 a.txt`,
  // `HEAD~1` would be taken for a file.
  const given = readOptions(rest, {
    valued: '-m -s --source --pathspec-from-file -o --push-option --expire -e',
  })
  // `-n` is missing here because its meaning depends on the subcommand: `git commit -n` skips
  // hooks but still commits. `push`, `rm` and `clean` test it themselves.
  if (hasOption(given, '--dry-run --help')) return []
  const kind = lastingKindOf(command.text, given)
  return [
    ...(kind ? [{ kind }] : []),
    ...changedFiles(command.text, rest, given, here),
    ...droppedCommits(command.text, rest, given, here),
    ...writtenBy(command.text, rest, here),
    ...(command.text === 'config' ? changedSettings(given, call) : []),
  ]
}

/** Returns the files that `git config` changes outside of the repository, and inside if it stores a command. */
function changedSettings(given: CallOptions, { folders }: ShellCommand): Effect[] {
  const [first = '', ...others] = given.operands.map(({ text }) => text)
  const names = given.options.map(({ name }) => name)
  const isReading = /^(?:get|list)$/.test(first) || names.some((name) => /^--(?:get|list)/.test(name))
  // A name alone reads and a name with a value writes: `git config user.name` has no further
  // operand, `git config user.name x` has one.
  const isWriting = others.length > 0 || names.some((name) => /^--(?:unset|add|replace|edit|re)/.test(name))
  const isElsewhere = hasOption(given, '--global --system')
  if (!isWriting || isReading) return []
  // Outside of the repository, any written setting counts, whatever its name.
  if (isElsewhere) return [settingsOf(hasOption(given, '--global') ? 'user' : 'system')]
  // Accepts both forms, `git config set core.pager less` and `git config core.pager less`.
  const [name = '', value = ''] = first === 'set' ? others : [first, ...others]
  if (!startsProgram(name, value)) return []
  const target = plainWord('.git/config')
  return [{ kind: 'write', target, places: placesOf(target, folders) }]
}

function settingsOf(owner: 'user' | 'system'): Effect {
  const [usual, other] = ['.gitconfig', '.config/git/config'].map((name) => join(homeFolder(), name))
  // Git writes to the second file only if it exists and `.gitconfig` doesn't. If neither exists,
  // it creates `.gitconfig`.
  const own = !existsSync(usual!) && existsSync(other!) ? other! : usual!
  const path = owner === 'user' ? own : '/etc/gitconfig'
  return { kind: 'write', target: plainWord(path), places: [path] }
}

/**
 * Covers losses that copies of the working files can't undo: objects and references in the
 * repository, and what a push overwrites or deletes on the remote.
 */
function lastingKindOf(command: string, given: CallOptions): LastingKind | undefined {
  const has = (names: string) => hasOption(given, names)
  const [first = '', ...others] = given.operands.map(({ text }) => text)
  switch (command) {
    case 'stash':
      return /^(?:drop|clear)$/.test(first) ? 'repository' : undefined
    case 'tag':
    case 'replace':
      return has('-d --delete') ? 'repository' : undefined
    case 'reflog':
      return /^(?:expire|delete)$/.test(first) ? 'repository' : undefined
    case 'gc':
    case 'prune':
      // `git gc` alone keeps recent unreachable objects, so it counts only with `--prune`.
      return command === 'prune' || has('--prune') ? 'repository' : undefined
    case 'filter-branch':
    case 'filter-repo':
      return 'repository'
    case 'push': {
      if (has('-n')) return undefined
      const isForced = has('-f --force --force-with-lease --force-if-includes -d --delete --mirror --prune')
      // The first operand is the remote, so only the later ones are tested. `+main` forces the
      // push of a branch, and `:old` deletes one.
      return isForced || others.some((text) => /^[+:]/.test(text)) ? 'push' : undefined
    }
    default:
      return undefined
  }
}

/** Returns the files in the working tree that a call deletes or restores. */
function changedFiles(
  command: string,
  args: readonly ShellWord[],
  given: CallOptions,
  call: ShellCommand,
): Effect[] {
  const { folders } = call
  const has = (names: string) => hasOption(given, names)
  // An empty list of paths stands for the whole working tree, as after `reset --hard`.
  const restored = (paths: readonly ShellWord[], dropsAdded: boolean): Effect[] => [
    { kind: 'restore', paths: paths.map(({ text }) => text), dropsAdded, folders },
  ]
  switch (command) {
    case 'rm':
      // With `--cached`, the file stays on disk and only the index changes.
      if (has('--cached')) return [{ kind: 'track', folders }]
      return has('-n') ? [] : given.operands.map((word) => deletion(trackedBy(word), folders))
    case 'clean': {
      if (has('-n')) return []
      // Keeps only the options that decide which files are removed, so `git clean -d -e log src`
      // becomes `-d --exclude=log -- src`. The `--` keeps operands from being read as options.
      const options = given.options.flatMap(({ name, value }) => {
        if (name === '-e' || name === '--exclude') return [`--exclude=${value?.text}`]
        return /^-[dxXf]$|^--force$/.test(name) ? [name] : []
      })
      return [
        { kind: 'clean', chosenBy: [...options, '--', ...given.operands.map(({ text }) => text)], folders },
      ]
    }
    case 'add':
    case 'init':
      return [{ kind: 'track', folders }]
    case 'reset':
      return has('--hard --merge --keep') ? restored([], true) : [{ kind: 'track', folders }]
    case 'read-tree':
      return has('-u --reset') ? restored([], true) : []
    case 'checkout-index':
      return has('-f --force') ? restored(given.operands, false) : []
    case 'restore': {
      const isStaged = has('-S --staged')
      // `--staged` alone resets the index and leaves the files as they are, so nothing is restored
      // unless `--worktree` is given too.
      return isStaged && !has('-W --worktree') ? [] : restored(given.operands, isStaged || has('-s --source'))
    }
    case 'switch':
    case 'checkout': {
      // `switch` takes no files, and after `-b`, `-B` or `--orphan` the words are a branch and its
      // start, even if a file has the same name.
      const paths = command === 'switch' || has('-b -B --orphan') ? [] : namedFiles(args, call)
      if (paths.length > 0) return restored(paths, false)
      return has('-f --force --discard-changes') ? restored([], true) : []
    }
    case 'mv':
      return movedFiles(given.operands, folders)
    case 'worktree':
      return given.operands[0]?.text === 'remove'
        ? given.operands.slice(1).map((word) => deletion(word, folders))
        : []
    default:
      return []
  }
}

/**
 * The last operand is the target and all before it are sources. `git mv a b lib` changes `a` and
 * `b` and writes `lib`, whose effect also carries the places of both sources.
 */
function movedFiles(operands: readonly ShellWord[], folders: readonly string[]): Effect[] {
  const effectOn = (kind: 'change' | 'write') => (target: ShellWord) => ({
    ...{ kind, target, places: placesOf(target, folders) },
  })
  const sources = operands.slice(0, -1).map(effectOn('change'))
  const movedFrom = sources.flatMap(({ places }) => places)
  const targets = operands.slice(-1).map(effectOn('write'))
  return [...sources, ...targets.map((target) => ({ ...target, ...(movedFrom.length > 0 && { movedFrom }) }))]
}

function deletion(target: ShellWord, folders: readonly string[]): Effect {
  return { kind: 'delete', target, places: placesOf(target, folders), isRecursive: true }
}

/** Converts a pathspec to a pattern that also matches files in subfolders, as git does. */
function trackedBy(word: ShellWord): ShellWord {
  // Pathspecs with a leading colon have their own syntax, which isn't interpreted, so they count
  // as matching everything.
  if (word.text.startsWith(':')) return { ...word, text: '**', isPattern: true }
  return /[*?[]/.test(word.text)
    ? { ...word, text: word.text.replace(/[^/]*$/, '**/$&'), isPattern: true }
    : word
}

/**
 * Returns the branches that a call deletes or moves to another commit. Doesn't include calls that leave the files
 * unchanged.
 */
function droppedCommits(
  command: string,
  args: readonly ShellWord[],
  given: CallOptions,
  call: ShellCommand,
): Effect[] {
  const { folders } = call
  const has = (names: string) => hasOption(given, names)
  // Without `to`, the branch is deleted. The prefix is removed so that `update-ref refs/heads/a`
  // and `branch -D a` name the same branch.
  const dropped = (branch: string, to?: string): Effect => ({
    ...{ kind: 'commits', to, folders },
    branch: branch.replace(/^refs\/heads\//, ''),
  })
  const operands = given.operands.map(({ text }) => text)
  const [first, second = 'HEAD'] = operands
  switch (command) {
    case 'reset':
      // Without a commit, `reset --hard` stays at the current one and drops none.
      return has('--hard --merge --keep') && operands[0] ? [dropped('HEAD', operands[0])] : []
    case 'branch': {
      const isForced = has('-f --force')
      if (has('-D') || (has('-d --delete') && isForced)) return operands.map((branch) => dropped(branch))
      // The new name can be that of another branch.
      const isRenamed = has('-M -C') || (has('-m -c --move --copy') && isForced)
      // The branch at risk is the one whose name is taken: `git branch -M a b` points `b` to the
      // commit of `a`. With a single name, the current branch gets it, hence `HEAD`.
      if (isRenamed) return first ? [dropped(operands.at(-1)!, operands.length > 1 ? first : 'HEAD')] : []
      return isForced && first ? [dropped(first, second)] : []
    }
    case 'checkout':
    case 'switch':
      if (has('-B -C --force-create')) return first ? [dropped(first, second)] : []
      // If a word names files, the call restores them and `changedFiles` reports it. Otherwise the
      // first operand is the branch to change to.
      return first && namedFiles(args, call).length === 0 ? [{ kind: 'switch', branch: first, folders }] : []
    case 'update-ref':
      return first ? [dropped(first, has('-d') ? undefined : second)] : []
    default:
      return []
  }
}

/** Returns the arguments that are files, because `git checkout src` has the same effect as `git checkout -- src`. */
function namedFiles(args: readonly ShellWord[], { folders }: ShellCommand): ShellWord[] {
  const end = args.findIndex(({ text }) => text === '--')
  // Everything after `--` is a file, even one that no longer exists, since restoring deleted files
  // is a usual reason for the call.
  if (end >= 0) return args.slice(end + 1)
  return args.filter(
    (word) =>
      !word.text.startsWith('-') &&
      (/[*?]/.test(word.text) || placesOf(word, folders).some((path) => entryAt(path) !== undefined)),
  )
}

/** Returns the repositories and files that a call creates. */
function writtenBy(command: string, args: readonly ShellWord[], { folders }: ShellCommand): Effect[] {
  // Reads the words again because other options take values here: in `git clone -b dev url web`,
  // `dev` must not count as the address, or `url` would become the target.
  const given = readOptions(args, {
    valued: '-b -o -c -u --output --branch --depth --template --reference -j --jobs --origin',
  })
  const { operands } = given
  const made: Record<string, ShellWord[]> = {
    clone: operands.slice(1),
    init: operands,
    worktree: operands[0]?.text === 'add' ? operands.slice(1, 2) : [],
    bundle: operands[0]?.text === 'create' ? operands.slice(1, 2) : [],
  }
  // `hasOwn` keeps a subcommand named like an inherited property, such as `constructor`, from
  // finding one.
  const targets = [
    ...(Object.hasOwn(made, command) ? made[command]! : []),
    ...optionValues(given, '-o --output'),
  ]
  return targets.map((target) => ({ kind: 'write', target, places: placesOf(target, folders) }))
}
