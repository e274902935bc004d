import { existsSync } from 'node:fs'
import type { BackupDiff, FileChangeInfo } from '../../../../shared/agent/work'
import { lineDiff } from '../../../../shared/agent/lineDiff'
import { trimDiff } from '../../../../shared/agent/trimDiff'
import type { ToolResult } from '../../../tools/registry/types'
import type { TrackedChange, TrackedChanges } from '../../../workspace/history/ChangeTracker'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import type { StreamingManager } from '../../task/stream/StreamingManager'

interface Call {
  taskId: string
  toolName: string
  toolCallId: string
}

/** Tells the page what a tool call changed in a file, as its backup shows; nothing when it wrote none. */
export async function tellFileChange(
  stream: StreamingManager,
  call: Call,
  result: ToolResult,
): Promise<void> {
  if (typeof result === 'string' || result.success === false || !result.path || !result._backupId) return
  const { path, _backupId: backupId, created } = result
  const change = await describeChange(call, path, backupId, created === true)
  if (change) stream.emitFileChange(change)
}

/** So many letters of changed texts the page gets for one call; of further files it only hears how much changed. */
const mostText = 500_000
const noText: BackupDiff = { original: '', modified: '' }

/** As much of a change as the page can show. */
export function shownDiff(diff: BackupDiff, room = mostText): BackupDiff {
  if (diff.original.includes('\0') || diff.modified.includes('\0')) return noText
  const shown = trimDiff(diff)
  const { added, removed } = lineDiff(shown)
  return { ...(sizeOf(shown) > room ? noText : shown), added, removed }
}

/** The same of a change that is not made yet; nothing where the page could show only a part of it. */
export function previewedDiff(diff: BackupDiff): BackupDiff | undefined {
  const shown = shownDiff(diff)
  return shown.original || shown.modified ? shown : undefined
}

/** The same for all that a command has changed. */
export async function tellTrackedChanges(
  stream: StreamingManager,
  call: Call,
  { changes, problems }: TrackedChanges,
): Promise<void> {
  for (const problem of problems) stream.emitOperation(`⚠️ ${problem}`)
  let room = mostText
  for (const change of changes) {
    const told = await describeTracked(call, change, room)
    if (!told) continue
    room -= sizeOf(told.diff)
    stream.emitFileChange(told)
  }
}

async function describeTracked(
  call: Call,
  { path, kind, backupId, movedFrom, isShared, isLater }: TrackedChange,
  room: number,
): Promise<FileChangeInfo | undefined> {
  const told = await describeChange(call, path, backupId, kind === 'added', room)
  const more = {
    ...(movedFrom !== undefined && { movedFrom }),
    ...(isShared && { isShared }),
    ...(isLater && { isLater }),
  }
  return told && { ...told, ...more, ...(movedFrom !== undefined && { diff: noText }) }
}

const sizeOf = ({ original, modified }: BackupDiff): number => original.length + modified.length

/** How much of a deleted file is still held. */
async function heldBytes(path: string, backupId: string | undefined): Promise<number | undefined> {
  return backupId === undefined ? undefined : (await getBackupService().latestChange(path))?.before?.size
}

/** Without a backup the change can be seen, but not undone. */
async function describeChange(
  call: Call,
  filePath: string,
  backupId: string | undefined,
  isNewFile: boolean,
  room?: number,
): Promise<FileChangeInfo | undefined> {
  const { toolName, toolCallId } = call
  const backups = getBackupService()
  const [diff, counts] = await Promise.all([
    backupId ? backups.getDiff(filePath, backupId) : noText,
    backups.getTaskBackupCount(filePath, call.taskId).catch(() => undefined), // the file's folder has gone
  ])
  if (!diff || !counts) return undefined
  return {
    filePath,
    toolName,
    toolCallId,
    backupId: backupId ?? '',
    diff: shownDiff(diff, room),
    backupCount: counts.total,
    taskBackupCount: counts.task,
    historyBackupCount: counts.history,
    isNewFile,
    ...(!existsSync(filePath) && { isDeletedFile: true, heldBytes: await heldBytes(filePath, backupId) }),
  }
}
