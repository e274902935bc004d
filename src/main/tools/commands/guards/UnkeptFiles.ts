import { dirname, join } from 'node:path'
import { foldersUpFrom } from '../../../base/files/paths'
import type { CommandPlace } from '../types'

/** Finds out which files have no copy, so that they would be lost if a command deletes or overwrites them. */
export class UnkeptFiles {
  private readonly found = new Map<string, Promise<string[]>>()
  /** Whether the files that the command names have been looked up. */
  private isLoaded = false

  constructor(
    private readonly place: Pick<CommandPlace, 'workspace' | 'allowedPaths' | 'findUnkept'>,
    /** The files and folders that the whole command names. They are copied together. */
    private readonly named: () => readonly string[],
  ) {}

  /** Returns the files without a copy at and below these paths. A folder stands for all files in it. */
  async at(entries: readonly string[]): Promise<string[]> {
    const all = this.isLoaded ? entries : [...this.named(), ...entries]
    this.isLoaded = true
    this.load([...new Set(all)].filter((path) => !this.found.has(path)))
    return (await Promise.all(entries.map((path) => this.found.get(path)!))).flat()
  }

  /** Returns a function that says whether a file at or below one of these paths has a copy. */
  async keptTest(entries: readonly string[]): Promise<(file: string) => boolean> {
    const unkept = new Set(await this.at(entries))
    return (file) => !unkept.has(file) && !foldersUpFrom(dirname(file)).some((folder) => unkept.has(folder))
  }

  private load(paths: readonly string[]): void {
    const { workspace, allowedPaths = [], findUnkept = findNoCopies } = this.place
    const answer = findUnkept([workspace, ...allowedPaths], paths)
    for (const [at, path] of paths.entries())
      this.found.set(
        path,
        answer.then((found) => found[at]!.map((name) => join(path, name))),
      )
  }
}

const findNoCopies: NonNullable<CommandPlace['findUnkept']> = async (_folders, paths) => paths.map(() => [''])
