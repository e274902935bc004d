import { failure, type ResultWith } from '../../../shared/result'
import { isInOutputFolder, markdownOf } from '../../fileTypes/paths'
import { rememberPlaces } from '../../stores/artifacts/artifactPlaces'

export type Way = 'copyFile' | 'moveFile'

/**
 * Copies or moves a file into a folder, together with the Markdown version of a Word file. Existing files
 * aren't replaced. The new path of a generated document is remembered.
 */
export async function transferToFolder(
  path: string,
  folder: string,
  way: Way = 'copyFile',
): Promise<ResultWith<{ path: string; moved?: boolean }>> {
  const copied = await transfer('copyFile', path, folder)
  if (!copied.success) return copied
  if (isInOutputFolder(path))
    await rememberPlaces([
      [path, copied.path],
      [markdownOf(path), markdownOf(copied.path)],
    ])
  if (way === 'copyFile') return copied
  // Move only after the new path was stored, so that the document is found even if the window is closed now.
  const moved = await transfer('moveFile', path, folder)
  return moved.success ? moved : { ...copied, moved: false }
}

async function transfer(way: Way, path: string, folder: string) {
  const one = (path: string) =>
    hostApi.workspace[way](path, folder, true).catch((error: unknown) => failure(error, '保存失败'))
  const result = await one(path)
  if (result.success && /\.docx$/i.test(path)) await one(markdownOf(path)) // it may not exist
  return result
}
