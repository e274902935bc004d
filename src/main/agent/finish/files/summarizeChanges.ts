import type { GeneratedFile, ToolExecutionRecord } from '../../../../shared/agent/work'
import { lineDiff } from '../../../../shared/agent/lineDiff'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import { type TouchedFile, touchedFiles } from '../../outcome/changesOf'
import { generatedFilesOf } from '../../outcome/generatedFilesOf'
import { summarizeDocument } from './summarizeDocument'

/** File types for which changed lines aren't counted. */
const DOC_AND_BINARY_TYPES = new Set(
  'docx doc xlsx xls pptx ppt pdf png jpg jpeg gif webp bmp ico zip gz tar mp3 mp4 mov wav woff woff2 ttf otf db sqlite'.split(
    ' ',
  ),
)
/** Only this many files get line counts or a summary, because a command may create thousands. */
const maxDescribedFiles = 50

/** Summarizes what calls have changed in the end. */
export async function summarizeChanges(records: ToolExecutionRecord[]) {
  const touched = await touchedFiles(records)
  const hasChanged = touched.some(({ isChanged }) => isChanged)
  return {
    files: await describeFiles(records, touched),
    hasChanged,
    /** False if the program can't see every change. */
    hasChangedNothing: !hasChanged && records.every(({ ran }) => ran !== 'partly'),
  }
}

/** Returns the files that calls have created or changed, with changed lines or, for documents, a summary. */
function describeFiles(
  records: ToolExecutionRecord[],
  touched: readonly TouchedFile[],
): Promise<GeneratedFile[]> {
  const changes = new Map(touched.flatMap((file) => (file.isChanged ? [[file.path, file]] : [])))
  return Promise.all(
    generatedFilesOf(records)
      .filter(({ path }) => changes.has(path))
      .map(async (file, at) => {
        if (at >= maxDescribedFiles) return file
        if (!DOC_AND_BINARY_TYPES.has(file.type))
          return { ...file, ...(await changedLines(changes.get(file.path)!)) }
        const docSummary = await summarizeDocument(file.path, file.type)
        return docSummary ? { ...file, docSummary } : file
      }),
  )
}

async function changedLines({ before, after }: TouchedFile) {
  const backups = getBackupService()
  const [original, modified] = [await backups.textOf(before), await backups.textOf(after)]
  if (original === undefined || modified === undefined) return {}
  const { added, removed } = lineDiff({ original: original ?? '', modified: modified ?? '' })
  return { addedLines: added, removedLines: removed }
}
