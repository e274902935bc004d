import { failure, type AnswerWith } from '../../../shared/result'
import { isInOutputFolder, markdownOf } from '../../fileTypes/paths'
import { rememberPlaces } from '../../stores/artifactPlaces'

/**
 * Copies or moves a file into a folder, a Word file with its Markdown copy. Nothing that lies there is replaced. From
 * then on a finished document is shown where it was brought.
 */
export async function bringToFolder(
  path: string,
  folder: string,
  way: 'copyFile' | 'moveFile' = 'copyFile',
): Promise<AnswerWith<{ path: string; moved?: boolean }>> {
  const bring = (path: string): ReturnType<typeof bringToFolder> =>
    hostApi.workspace[way](path, folder, true).catch((error: unknown) => failure(error, '保存失败'))
  const brought = await bring(path)
  if (!brought.success) return brought
  if (/\.docx$/i.test(path)) await bring(markdownOf(path)) // there may be none
  if (isInOutputFolder(path))
    await rememberPlaces([
      [path, brought.path],
      [markdownOf(path), markdownOf(brought.path)],
    ])
  return brought
}
