import { isFolder } from '../../../../base/files/fileEntry'
import type { Redirect } from './ShellCommand'
import { placesOf, type ShellValue, type ShellWord } from './ShellWord'

/** Answers the text of a script that may be read; undefined for any other file. */
export type ReadFile = (path: string) => string | undefined

type Folders = readonly string[]

/** Files and folders as a line finds them, with what it has made itself by then. */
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

  noteFolders(words: readonly ShellWord[], folders: Folders): void {
    for (const word of words) for (const place of placesOf(word, folders)) this.folders.add(place)
  }

  /** What is printed into a file may be run from there. */
  notePrinted({ text }: ShellValue, { operator, target }: Redirect, folders: Folders): void {
    const before = operator === '>>' ? this.textIn(target, folders) : undefined
    for (const place of placesOf(target, folders))
      this.texts.set(place, [before, text].filter(Boolean).join('\n'))
  }

  /** Answers the name by which another program reads it. */
  addPipe({ text }: ShellValue): string {
    const pipe = `/dev/fd/${63 + this.texts.size}`
    this.texts.set(pipe, text)
    return pipe
  }
}
