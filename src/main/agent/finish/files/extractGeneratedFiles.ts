import type { GeneratedFile, ToolExecutionRecord } from '../../../../shared/agent/work'
import { lineDiff } from '../../../../shared/agent/lineDiff'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import { generatedFilesOf } from '../../work/generatedFilesOf'
import { summarizeDocument } from './summarizeDocument'

/** File types for which changed lines aren't counted. */
const DOC_AND_BINARY_TYPES = new Set(
  'docx doc xlsx xls pptx ppt pdf png jpg jpeg gif webp bmp ico zip gz tar mp3 mp4 mov wav woff woff2 ttf otf db sqlite'.split(
    ' ',
  ),
)
/** Only this many files get line counts or a summary, because a command may create thousands. */
const maxDescribedFiles = 50

/** Returns the files that a task has created or changed, with changed lines or, for documents, a summary. */
export function extractGeneratedFiles(
  records: ToolExecutionRecord[],
  taskId: string,
): Promise<GeneratedFile[]> {
  return Promise.all(
    generatedFilesOf(records).map(async (file, at) => {
      if (at >= maxDescribedFiles) return file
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
