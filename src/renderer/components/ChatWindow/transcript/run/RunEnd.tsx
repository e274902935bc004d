/*
 * Renders the end of a task from its current state in the store. While the task runs, `Activity`
 * shows the files being written, a check in progress and a button to skip. Once it is over, cards
 * for pages, files and changes take that place.
 */
import type { FileProgress } from '../../../../../shared/agent/events'
import { folderOf, isOver, isWaitingForUser, type AgentTask } from '../../../../stores/tasks/agentTask'
import { conversationById } from '../../../../stores/conversations/conversationStore'
import { useTask } from '../../../../stores/tasks/useTaskStore'
import { UnfinishedTask } from '../../resuming/UnfinishedTask'
import { BrowsedPagesCard } from '../files/BrowsedPagesCard'
import { browsedPages } from '../files/browsedPages'
import { FileChangesPanel } from '../files/FileChangesPanel'
import { remainingFiles } from '../files/mergeFileChangesByPath'
import { ResultFilesCard } from '../files/ResultFilesCard'
import { SkipButton } from '../tools/SkipButton'

/** The last row of a task: its current activity, and later its result. */
export function RunEnd({ taskId, isLast }: { taskId: string; isLast: boolean }) {
  const task = useTask(taskId)
  if (!task) return null
  if (!isOver(task)) return <Activity task={task} />
  // Only a completed task passes on its result, with an empty string if it has none; any other
  // ending passes undefined. The folder falls back to the conversation's workspace if the task has
  // none.
  return (
    <>
      <BrowsedPagesCard rowKey={`${taskId}:pages`} pages={browsedPages(task.steps)} />
      <ResultFilesCard
        files={remainingFiles(task)}
        folder={folderOf(task) ?? conversationById(task.conversationId ?? '')?.workspacePath}
        result={task.status === 'completed' ? (task.result ?? '') : undefined}
      />
      <FileChangesPanel taskId={taskId} changes={task.fileChanges} />
      <UnfinishedTask task={task} isLast={isLast} />
    </>
  )
}

/** Marks where the next step will appear. The header shows that the task is running. */
function Activity({ task }: { task: AgentTask }) {
  const { id, steps, check, generatingFiles = [] } = task
  if (isWaitingForUser(task)) return null
  // Only the newest tool step counts, and texts after it are passed over. If it is a call, its
  // result is still to come, and the skip button is left out unless a check is running.
  const isCalling = steps.findLast(({ type }) => type.startsWith('tool_'))?.type === 'tool_call'
  return (
    <div className="run-activity">
      <i />
      <FilesBeingWritten files={generatingFiles} />
      {check && (
        <span>
          正在检查这次的改动：{check.name}
          {check.command && <code> {check.command}</code>}
        </span>
      )}
      {(check || !isCalling) && <SkipButton taskId={id} />}
    </div>
  )
}

const MAX_NAMES = 5

function FilesBeingWritten({ files }: { files: readonly FileProgress[] }) {
  const open = files.filter(({ status }) => status === 'generating')
  if (open.length === 0) return null
  const names = open.slice(0, MAX_NAMES).map(({ name }) => name)
  // The first number counts the files that are no longer being generated. With 7 files of which 6
  // are open, this shows 1/7, five names and 等.
  return (
    <span>
      正在生成文件…（{files.length - open.length}/{files.length}）{names.join('、')}
      {open.length > MAX_NAMES && ' 等'}
    </span>
  )
}
