import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { writeWhole } from '../../base/files/writeWhole'

/**
 * Whether what the program writes there by itself stays in the user's folder. A project from outside may hold a link in
 * the place of the program's notes, and what lies behind it would be overwritten.
 */
export function staysIn(folder: string, ...way: string[]): boolean {
  const place = join(realPathOf(folder), ...way)
  return realPathOf(place) === place
}

/** Returns a place for the program's own notes in a user's folder; throws where a link leads elsewhere. */
export function notePlace(folder: string, ...way: string[]): string {
  const place = join(folder, ...way)
  if (!staysIn(folder, ...way)) throw new Error(`${place} 是指向别处的链接，没有在那里写入`)
  return place
}

/** Writes a note of the program's own into a user's folder, which must be there. */
export async function writeNote(folder: string, way: string[], content: Buffer): Promise<string> {
  if (!isFolder(folder)) throw new Error(`文件夹不存在：${folder}`)
  const path = notePlace(folder, ...way)
  await mkdir(dirname(path), { recursive: true })
  notePlace(folder, ...way) // another program may have put a link there meanwhile
  await writeWhole(path, content)
  return path
}

/**
 * Writes what a task keeps beside a project without being part of it, such as pictures to compare. `notes` is the folder
 * for such things, of which git takes no notice.
 */
export async function writeTaskNote(notes: string, way: string[], content: Buffer): Promise<string> {
  const [folder, name] = [dirname(notes), basename(notes)]
  if (!existsSync(join(notes, '.gitignore')))
    await writeNote(folder, [name, '.gitignore'], Buffer.from('*\n'))
  return writeNote(folder, [name, ...way], content)
}
