import { placesOf, type ShellValue, type ShellWord } from './ShellWord'

/** Contains several folders if a `cd` could have failed or a branch could have been executed. Empty if unknown. */
type Folders = readonly string[]

/** The state of a shell at one point of a command line: its working directory and variables. */
export class ShellScope {
  private previous: Folders
  /** The possible folders if the last `cd` has failed. */
  private ifFailed: Folders | undefined
  private variables = new Map<string, readonly ShellValue[]>()

  constructor(
    public folders: Folders,
    /** The arguments of the current script or function. */
    public args: readonly ShellWord[] = [],
  ) {
    this.previous = folders
  }

  /** Returns a copy for a subshell or branch. Its changes can be merged with `mergeBranches`. */
  fork(args = this.args): ShellScope {
    const copy = new ShellScope(this.folders, args)
    copy.previous = this.previous
    copy.ifFailed = this.ifFailed
    copy.variables = new Map(this.variables)
    return copy
  }

  /** Continues with the combined state of several branches, one of which was executed. */
  mergeBranches([first, ...others]: readonly ShellScope[]): void {
    if (!first) return
    this.folders = others.reduce<Folders>((all, { folders }) => either(all, folders), first.folders)
    this.ifFailed = undefined
    const names = new Set([first, ...others].flatMap(({ variables }) => [...variables.keys()]))
    for (const name of names) {
      const values = [first, ...others].flatMap(({ variables }) => variables.get(name) ?? [])
      this.variables.set(name, unique(values))
    }
  }

  /** Returns a copy whose working directory is the given one. */
  at(word: ShellWord | undefined): ShellScope {
    const moved = this.fork()
    if (word) moved.folders = moved.placesOf([word])
    return moved
  }

  get(name: string): readonly ShellValue[] | undefined {
    if (name === 'PWD') return this.folders.length > 0 ? this.folders.map(valueOf) : undefined
    if (name === 'OLDPWD') return this.previous.length > 0 ? this.previous.map(valueOf) : undefined
    return this.variables.get(name)
  }

  get proxies(): string[] {
    return [...this.variables].flatMap(([name, values]) =>
      isProxyVariable(name) ? values.flatMap(({ text }) => text || []) : [],
    )
  }

  set(name: string, values: readonly ShellValue[]): void {
    this.variables.set(name, values)
  }

  /**
   * Applies a `cd` or similar command. `isThere` returns whether a folder exists at this point of the command line.
   */
  changeFolder(targets: readonly ShellWord[], isThere: (folder: string) => boolean): void {
    const before = this.folders
    this.folders = targets.some(({ text }) => text === '-') ? this.previous : this.placesOf(targets)
    this.previous = before
    if (!this.folders.every((folder) => /[*?[]/.test(folder) || isThere(folder)))
      this.ifFailed = this.ifFailed ? either(this.ifFailed, before) : before
  }

  /** Called after a command that isn't followed by `&&`. The next command runs even if the `cd` has failed. */
  allowFailure(): void {
    if (this.ifFailed) this.folders = either(this.folders, this.ifFailed)
    this.ifFailed = undefined
  }

  /** Returns the state after `||`, where the previous command has failed. */
  forkFailed(): ShellScope {
    const copy = this.fork()
    copy.folders = this.ifFailed ?? this.folders
    copy.ifFailed = undefined
    return copy
  }

  /** Called if the command line only continues after a successful `cd`. */
  assumeSuccess(): void {
    this.ifFailed = undefined
  }

  private placesOf(targets: readonly ShellWord[]): Folders {
    if (targets.some(({ isUnknown }) => isUnknown)) return []
    return limited(targets.flatMap((target) => placesOf(target, this.folders)))
  }
}

/** Whether a variable sets the proxy through which programs send their requests. */
export const isProxyVariable = (name: string): boolean => /^(?:https?|all|ftp)_proxy$/i.test(name)

function either(a: Folders, b: Folders): Folders {
  return a.length > 0 && b.length > 0 ? limited([...a, ...b]) : []
}

/** Returns an empty list, which means unknown, if there are too many folders. */
function limited(folders: Folders): Folders {
  const different = [...new Set(folders)]
  return different.length > 20 ? [] : different
}

function valueOf(folder: string): ShellValue {
  return { text: folder, isPattern: false }
}

function unique(values: readonly ShellValue[]): ShellValue[] {
  return [...new Map(values.map((value) => [value.text, value])).values()]
}
