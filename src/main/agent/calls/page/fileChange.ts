import { existsSync } from 'node:fs'
import type { BackupDiff, FileChangeInfo } from '../../../../shared/agent/work'
import type { AgentEvent } from '../../../../shared/agent/events'
import { lineDiff } from '../../../../shared/agent/lineDiff'
import { trimDiff } from '../../../../shared/agent/trimDiff'
import type { ToolResult } from '../../../tools/registry/types'
import type { Change } from '../../../workspace/history/ChangeLog'
import type { TrackedChange, TrackedChanges } from '../../../workspace/history/ChangeTracker'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import type { StreamingManager } from '../../task/stream/StreamingManager'

interface Call {
  taskId: string
  toolName: string
  toolCallId: string
}

/** Sends the page the change that a tool call has made to a file, according to its backup. */
export async function sendFileChange(
  stream: StreamingManager,
  call: Call,
  result: ToolResult,
): Promise<void> {
  if (typeof result === 'string' || result.success === false || !result.path || !result._backupId) return
  const { path, _backupId: backupId, created } = result
  const change = await describeChange(call, path, backupId, created === true)
  if (change) stream.emitFileChange(change)
}

/**
 * Returns the changes of a task that the page was never told of, because the program was killed before a written file
 * was checked, or because a power failure has taken the events.
 */
export async function untoldChanges(taskId: string, events: readonly AgentEvent[]): Promise<AgentEvent[]> {
  const told = new Set(events.flatMap(({ type, data }) => (type === 'file_change' ? data.backupId : [])))
  const steps = events.flatMap(({ type, data }) => (type === 'step' && data.metadata.toolName ? data : []))
  const untold: AgentEvent[] = []
  for (const recorded of await getBackupService().changesOf(taskId)) {
    const { id, path, movedFrom } = recorded
    if (told.has(id)) continue
    const call = steps.find(({ metadata }) => metadata.backupId === id) ?? steps.at(-1)
    const place = { taskId, toolName: call?.metadata.toolName ?? '', toolCallId: call?.id ?? id }
    const tracked = { path, kind: kindOf(recorded), backupId: id, movedFrom }
    const change = await describeTracked(place, tracked, maxTextLength)
    if (change) untold.push({ type: 'file_change', taskId, data: change })
  }
  return untold
}

function kindOf({ before, after, movedFrom }: Change): TrackedChange['kind'] {
  if (movedFrom !== undefined) return 'moved'
  if (!before) return 'added'
  return after === null ? 'deleted' : 'modified'
}

/**
 * The maximum number of characters of changed texts that the page gets for one call. For further files it gets only the
 * number of changed lines.
 */
const maxTextLength = 500_000
const noText: BackupDiff = { original: '', modified: '' }

/** Shortens a diff to what the page can show. */
export function shownDiff(diff: BackupDiff, room = maxTextLength): BackupDiff {
  if (diff.original.includes('\0') || diff.modified.includes('\0')) return noText
  const shown = trimDiff(diff)
  const { added, removed } = lineDiff(shown)
  return { ...(sizeOf(shown) > room ? noText : shown), added, removed }
}

/** Shortens the diff of a planned change. Undefined if the page couldn't show it completely. */
export function previewedDiff(diff: BackupDiff): BackupDiff | undefined {
  const shown = shownDiff(diff)
  return shown.original || shown.modified ? shown : undefined
}

/** Sends the page all file changes that a command has made. */
export async function sendTrackedChanges(
  stream: StreamingManager,
  call: Call,
  { changes, problems }: TrackedChanges,
): Promise<void> {
  for (const problem of problems) stream.emitOperation(`⚠️ ${problem}`)
  let room = maxTextLength
  for (const change of changes) {
    const info = await describeTracked(call, change, room)
    if (!info) continue
    room -= sizeOf(info.diff)
    stream.emitFileChange(info)
  }
}

async function describeTracked(
  call: Call,
  { path, kind, backupId, movedFrom, isShared, isForeign, isLater }: TrackedChange,
  room: number,
): Promise<FileChangeInfo | undefined> {
  const info = await describeChange(call, path, backupId, kind === 'added', room)
  const more = {
    ...(movedFrom !== undefined && { movedFrom }),
    ...(isShared && { isShared }),
    ...(isForeign && { isForeign }),
    ...(isLater && { isLater }),
  }
  return info && { ...info, ...more, ...(movedFrom !== undefined && { diff: noText }) }
}

const sizeOf = ({ original, modified }: BackupDiff): number => original.length + modified.length

/** Returns the size of the backup of a deleted file. */
async function backupSize(path: string, backupId: string | undefined): Promise<number | undefined> {
  return backupId === undefined ? undefined : (await getBackupService().latestChange(path))?.before?.size
}

/**
 * Describes a change for the page. Without a backup it can't be undone. Errors are only logged, because the change itself
 * was successful.
 */
async function describeChange(
  { taskId, toolName, toolCallId }: Call,
  filePath: string,
  backupId: string | undefined,
  isNewFile: boolean,
  room?: number,
): Promise<FileChangeInfo | undefined> {
  const backups = getBackupService()
  try {
    const diff = backupId ? await backups.getDiff(filePath, backupId) : noText
    if (!diff) return undefined
    const counts = await backups.getTaskBackupCount(filePath, taskId)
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
      ...(!existsSync(filePath) && { isDeletedFile: true, heldBytes: await backupSize(filePath, backupId) }),
    }
  } catch (error) {
    console.warn('[ToolExecutor] 无法显示文件的改动:', error)
    return undefined
  }
}
