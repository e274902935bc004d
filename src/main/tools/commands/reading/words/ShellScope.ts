import { placesOf, type ShellValue, type ShellWord } from './ShellWord'

/** Several where a `cd` may have failed or a branch may have been taken; none when nobody can tell. */
type Folders = readonly string[]

/** What a shell knows at one point of its line: where it is, and what its variables hold. */
export class ShellScope {
  private previous: Folders
  /** Where it still is when the last `cd` has failed. */
  private ifFailed: Folders | undefined
  private variables = new Map<string, readonly ShellValue[]>()

  constructor(
    public folders: Folders,
    /** The words behind the name of a script or function. */
    public args: readonly ShellWord[] = [],
  ) {
    this.previous = folders
  }

  /** For a subshell or a branch. What it changes, `join` takes back. */
  fork(args = this.args): ShellScope {
    const copy = new ShellScope(this.folders, args)
    copy.previous = this.previous
    copy.ifFailed = this.ifFailed
    copy.variables = new Map(this.variables)
    return copy
  }

  /** Goes on as one of these has ended. */
  join([first, ...others]: readonly ShellScope[]): void {
    if (!first) return
    this.folders = others.reduce<Folders>((all, { folders }) => either(all, folders), first.folders)
    this.ifFailed = undefined
    const names = new Set([first, ...others].flatMap(({ variables }) => [...variables.keys()]))
    for (const name of names) {
      const values = [first, ...others].flatMap(({ variables }) => variables.get(name) ?? [])
      this.variables.set(name, unique(values))
    }
  }

  /** In the folders that a word names. */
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

  /** Follows a `cd` and its like. `isThere` says whether a folder exists when the line comes to it. */
  change(targets: readonly ShellWord[], isThere: (folder: string) => boolean): void {
    const before = this.folders
    this.folders = targets.some(({ text }) => text === '-') ? this.previous : this.placesOf(targets)
    this.previous = before
    if (!this.folders.every((folder) => /[*?[]/.test(folder) || isThere(folder)))
      this.ifFailed = this.ifFailed ? either(this.ifFailed, before) : before
  }

  /** Past anything but `&&` the commands run whether or not the `cd` before has worked. */
  settle(): void {
    if (this.ifFailed) this.folders = either(this.folders, this.ifFailed)
    this.ifFailed = undefined
  }

  /** Behind `||` the command before has failed. */
  forkFailed(): ShellScope {
    const copy = this.fork()
    copy.folders = this.ifFailed ?? this.folders
    copy.ifFailed = undefined
    return copy
  }

  /** It goes on only when the last `cd` has worked. */
  forgetFailure(): void {
    this.ifFailed = undefined
  }

  private placesOf(targets: readonly ShellWord[]): Folders {
    if (targets.some(({ isUnknown }) => isUnknown)) return []
    return limited(targets.flatMap((target) => placesOf(target, this.folders)))
  }
}

/** Whether programs send their requests through the address in this variable. */
export const isProxyVariable = (name: string): boolean => /^(?:https?|all|ftp)_proxy$/i.test(name)

function either(a: Folders, b: Folders): Folders {
  return a.length > 0 && b.length > 0 ? limited([...a, ...b]) : []
}

/** So many that nobody can tell. */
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
