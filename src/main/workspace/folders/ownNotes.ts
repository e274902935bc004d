import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { ownOutputFolder } from '../../base/program/appFolders'
import { writeWhole } from '../../base/files/writeWhole'

/**
 * Whether a path below the user's folder leads out of it through a link. A downloaded project may contain such links
 * in place of the program's own files, and writing through them would overwrite files elsewhere.
 */
export function staysIn(folder: string, ...segments: string[]): boolean {
  const place = join(realPathOf(folder), ...segments)
  return realPathOf(place) === place
}

/** Returns the path of one of the program's own files in a user's folder; throws if a link leads elsewhere. */
export function notePath(folder: string, ...segments: string[]): string {
  const place = join(folder, ...segments)
  if (!staysIn(folder, ...segments)) throw new Error(`${place} 是指向别处的链接，没有在那里写入`)
  return place
}

/** Writes one of the program's own files into a user's folder, which must exist. */
export async function writeNote(folder: string, way: string[], content: Buffer): Promise<string> {
  if (!isFolder(folder)) throw new Error(`文件夹不存在：${folder}`)
  const path = notePath(folder, ...way)
  await mkdir(dirname(path), { recursive: true })
  notePath(folder, ...way) // check again: another program may have created a link meanwhile
  await writeWhole(path, content)
  return path
}

/**
 * Writes a file that a task stores in a project without being part of it, such as a screenshot to compare. `notes` is
 * the folder for such files; a `.gitignore` hides it from git. If the project is read-only, or has a link or a file in
 * that place, the program's own output folder is used. Returns the file's path.
 */
export async function writeTaskNote(notes: string, way: string[], content: Buffer): Promise<string> {
  const [folder, name] = [dirname(notes), basename(notes)]
  try {
    if (!existsSync(join(notes, '.gitignore')))
      await writeNote(folder, [name, '.gitignore'], Buffer.from('*\n'))
    return await writeNote(folder, [name, ...way], content)
  } catch {
    const output = ownOutputFolder()
    return writeNote(dirname(output), [basename(output), ...way], content)
  }
}
