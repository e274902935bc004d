import { constants, existsSync } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { toFileName } from '../../../../shared/text/fileName'
import { freeName } from '../../../base/files/freeName'
import { downloadsFolder } from '../../../base/program/appFolders'

/** Copies a file into the user's folder for downloads, under a name that isn't taken there. Returns its path. */
export async function saveDownload(file: string, wantedName: string): Promise<string> {
  const folder = downloadsFolder()
  await mkdir(folder, { recursive: true })
  const { name, ext } = parse(toFileName(wantedName) || 'download')
  const path = join(folder, freeName(name, (each) => existsSync(join(folder, each + ext))) + ext)
  await copyFile(file, path, constants.COPYFILE_EXCL)
  return path
}
