import { isFolder } from '../../../../base/files/fileEntry'
import type { Redirect } from './ShellCommand'
import { placesOf, type ShellValue, type ShellWord } from './ShellWord'

/** Returns the text of a script that may be read, or undefined for any other file. */
export type ReadFile = (path: string) => string | undefined

type Folders = readonly string[]

/** The files and folders that a command line can use, including those that it has created itself. */
export class LineFiles {
  private readonly texts = new Map<string, string>()
  private readonly folders = new Set<string>()

  constructor(readonly readFile: ReadFile | undefined) {}

  textIn(file: ShellWord, folders: Folders): string | undefined {
    for (const place of placesOf(file, folders)) {
      const text = this.texts.get(place) ?? this.readFile?.(place)
      if (text !== undefined) return text
    }
    return undefined
  }

  hasFolder(path: string): boolean {
    return this.folders.has(path) || isFolder(path)
  }

  addFolders(words: readonly ShellWord[], folders: Folders): void {
    for (const word of words) for (const place of placesOf(word, folders)) this.folders.add(place)
  }

  /** Records text that is written to a file, because the file could be executed later. */
  addWrittenText({ text }: ShellValue, { operator, target }: Redirect, folders: Folders): void {
    const before = operator === '>>' ? this.textIn(target, folders) : undefined
    for (const place of placesOf(target, folders))
      this.texts.set(place, [before, text].filter(Boolean).join('\n'))
  }

  /** Returns a path at which another program can read the text. */
  addPipe({ text }: ShellValue): string {
    const pipe = `/dev/fd/${63 + this.texts.size}`
    this.texts.set(pipe, text)
    return pipe
  }
}
