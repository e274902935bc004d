import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Makes a folder for what a task keeps beside a project without being part of it, such as pictures to compare. */
export async function makeNotesFolder(notes: string, name: string): Promise<string> {
  const folder = join(notes, name)
  await mkdir(folder, { recursive: true })
  await writeFile(join(notes, '.gitignore'), '*\n')
  return folder
}
