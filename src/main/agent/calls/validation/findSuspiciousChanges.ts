import { extname } from 'node:path'
import { findOmission } from '../../../tools/edits/omissions'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import type { WrittenFile } from './checkWrittenFile'
import { findSecrets } from './findSecrets'
import { findUnbalanced } from './findUnbalanced'

const sources = /^\.(?:[cm]?[jt]sx?|vue|py|go|rs|java|kt|cs|swift|c|h|cc|cpp|hpp|rb|php)$/

/** Only for files with at least this many lines is a large loss of lines reported. */
const longFileLines = 60

const linesIn = (text: string): number => text.split('\n').length

/** Returns suspicious changes of a write, which may be mistakes or intended. The model is told and decides. */
export async function findSuspiciousChanges({ path, backupId }: WrittenFile): Promise<string[]> {
  const change = await getBackupService().getDiff(path, backupId)
  if (!change) return []
  const { original: before, modified: text } = change
  const extension = extname(path).toLowerCase()
  const omission = before && findOmission(text, before)
  const [linesBefore, lines] = [linesIn(before), linesIn(text)]
  const isNew = (find: (text: string) => string[]) => (find(before).length > 0 ? [] : find(text))
  return [
    ...(omission ? [`其中有「${omission}」，如果它代替了原有的内容，请把内容补回来`] : []),
    ...(linesBefore >= longFileLines && lines < linesBefore / 2
      ? [`文件从 ${linesBefore} 行减到了 ${lines} 行`]
      : []),
    ...isNew((text) => (text.includes('\uFFFD') ? ['其中有乱码字符 U+FFFD'] : [])),
    ...isNew((text) => findUnbalanced(extension, text)),
    ...(sources.test(extension) ? isNew(findSecrets) : []),
  ]
}
