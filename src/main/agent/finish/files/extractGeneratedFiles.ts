import type { GeneratedFile, ToolExecutionRecord } from '../../../../shared/agent/work'
import { lineDiff } from '../../../../shared/agent/lineDiff'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import { generatedFilesOf } from '../../work/generatedFilesOf'
import { summarizeDocument } from './summarizeDocument'

/** Of these no lines are counted. */
const DOC_AND_BINARY_TYPES = new Set(
  'docx doc xlsx xls pptx ppt pdf png jpg jpeg gif webp bmp ico zip gz tar mp3 mp4 mov wav woff woff2 ttf otf db sqlite'.split(
    ' ',
  ),
)
/** Of the many files that a command may make, the first are enough to tell how large each is. */
const mostDescribed = 50

/** The files that a task made or changed, with how much of each. */
export function extractGeneratedFiles(
  records: ToolExecutionRecord[],
  taskId: string,
): Promise<GeneratedFile[]> {
  return Promise.all(
    generatedFilesOf(records).map(async (file, at) => {
      if (at >= mostDescribed) return file
      if (!DOC_AND_BINARY_TYPES.has(file.type)) return { ...file, ...(await changeOf(file, taskId)) }
      const docSummary = await summarizeDocument(file.path, file.type)
      return docSummary ? { ...file, docSummary } : file
    }),
  )
}

async function changeOf({ path }: GeneratedFile, taskId: string) {
  const change = await getBackupService().getTaskDiff(path, taskId)
  if (!change) return {}
  const changeType = change.isNewFile ? ('added' as const) : ('modified' as const)
  if (change.original.includes('\0') || change.modified.includes('\0')) return { changeType }
  const { added, removed } = lineDiff(change)
  return { changeType, addedLines: added, removedLines: removed }
}
