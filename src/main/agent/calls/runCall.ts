import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { messageOf } from '../../../shared/result'
import { isMissing } from '../../base/files/fileEntry'
import { isSuccess } from '../../tools/registry/isSuccess'
import type { ToolResult } from '../../tools/registry/types'
import { withToolTimeout } from '../../tools/registry/withToolTimeout'
import { OutsidePathError } from '../../workspace/folders/pathRules'
import { readText } from '../../workspace/files/readText'
import type { TrackedChange, TrackedChanges } from '../../workspace/history/ChangeTracker'
import { createdIn } from '../outcome/evidence'
import { isChangedByOthers } from '../memory/isChangedByOthers'
import { getFileMtimeMs } from '../memory/taskFileCache'
import { pageTaskId, runningTask } from '../task/runningTasks'
import { untilStopped } from '../../base/processes/untilStopped'
import { askForTrust } from '../task/questions/askForTrust'
import { connectionsOf } from './guards/connectionsOf'
import { callTitle } from './page/callTitle'
import { sendFileChange, sendTrackedChanges } from './page/fileChange'
import { LiveOutput } from './page/LiveOutput'
import type { CallEnvironment, PreparedCall } from './PreparedCall'
import { sendFileProgress } from './page/sendFileProgress'

/** The outcome of a call that has run. */
export interface CallOutcome {
  /** Undefined if the user has skipped the call. */
  result: ToolResult | undefined
  timestamp: number
  duration: number
  /** The files that a command has changed, as found by change tracking. A moved file has two paths. */
  trackedFiles: string[]
  /** Those of the tracked files that are new, and those that only another place had before. */
  addedFiles: string[]
  movedFiles: string[]
  /** The ids of the tracked changes in the history of files. */
  changeIds: string[]
  /** Whether the tracked files are all that have changed. Undefined if the call wasn't tracked. */
  isAllTracked?: boolean
  /** The working directory after a command. */
  finalCwd?: string
  /** The path outside the task's folders for which the call was refused. */
  refusedPath?: string
  /** Whether the call has run, but the sandbox has blocked its access to that path. */
  isBlocked?: boolean
  /** The modification times of the files that the call reads, before it started. */
  readTimes: Map<string, number | null>
  /** The content of the written file before the call; null if it didn't exist. */
  beforeContent?: string | null
  /** Whether the written file contained changes by others that the model hadn't seen. */
  hadUnseenChanges?: boolean
}

/** Runs a tool until it ends, its time limit is reached, the task is stopped or the user skips the step. */
export async function runCall(
  call: PreparedCall,
  env: CallEnvironment,
  stepSignal: AbortSignal,
): Promise<CallOutcome | undefined> {
  const { id, name, args, tool, context, effects } = call
  const { task, stream, signal } = env
  const place = { taskId: pageTaskId(task.taskId), toolName: name, toolCallId: id }
  const output = new LiveOutput((lines) => stream.emitToolOutput(id, lines))
  const changes: TrackedChanges['changes'] = []
  let isAllTracked: boolean | undefined
  let finalCwd: string | undefined
  let refused: Pick<CallOutcome, 'refusedPath' | 'isBlocked'> = {}
  const callbacks = {
    callId: id,
    ...connectionsOf(call),
    onProgress: (text: string) => stream.emitOperation(`📄 ${text}`, { toolName: name }),
    onOutput: output.add,
    onFolderChange: (folder: string) => void (finalCwd = folder),
    onOutsidePath: (refusedPath: string, isBlocked?: boolean) => void (refused = { refusedPath, isBlocked }),
    onChanges: (found: TrackedChanges) => {
      changes.push(...found.changes.filter(({ isFolder }) => !isFolder))
      isAllTracked = found.isAll && found.changes.every(({ isFolder }) => !isFolder)
      const update = sendTrackedChanges(stream, place, found)
      env.pendingUpdates.push(update)
      return update
    },
  }
  sendFileProgress(stream, effects.writes, 'generating')
  stream.emitStatus('executing', `🛠️ 正在${callTitle(name, tool, args, context)}`)
  const untrusted = await tool?.projectToTrust(args, context)
  // If the task is stopped meanwhile, the call ends at once.
  if (untrusted && env.decisionMgr) await askForTrust(untrusted, env.decisionMgr).catch(() => {})
  const before = await readStateBefore(call, env)
  const timestamp = Date.now()
  const work = startTool({ ...call, context: { ...context, ...callbacks } }, env, stepSignal)
  const ended = await untilStopped(work, stepSignal)
  output.flush()
  // An error after a stop was caused by the stop.
  const result = ended === undefined || (stepSignal.aborted && !isSuccess(ended)) ? undefined : ended
  if (result === undefined) void work.then((late) => sendFileChange(stream, place, late))
  if (result === undefined && signal.aborted) return undefined
  const duration = Date.now() - timestamp
  const tracked = filesIn(changes, [...task.toolExecutions, ...env.earlierCalls])
  return { result, timestamp, duration, ...tracked, isAllTracked, finalCwd, ...refused, ...before }
}

/** Lists the changed files. A file that the task has created still counts as new after it was moved. */
function filesIn(changes: readonly TrackedChange[], earlier: readonly ToolExecutionRecord[]) {
  const moves = changes.filter(({ movedFrom }) => movedFrom !== undefined)
  const own = moves.length > 0 ? createdIn(earlier) : new Map<string, boolean>()
  const isCreated = ({ movedFrom = '' }: TrackedChange) => own.get(movedFrom) === true
  const pathsOf = (list: readonly TrackedChange[]) => list.map(({ path }) => path)
  return {
    trackedFiles: [...new Set(changes.flatMap(({ path, movedFrom = path }) => [path, movedFrom]))],
    addedFiles: pathsOf(changes.filter((change) => change.kind === 'added' || isCreated(change))),
    movedFiles: pathsOf(moves.filter(({ movedFrom = '' }) => !own.has(movedFrom))),
    changeIds: changes.flatMap(({ backupId }) => backupId ?? []),
  }
}

/**
 * Starts a tool. Never rejects: errors become the tool's result. Registers the call as running, so that skipping it can
 * wait for its end.
 */
function startTool(
  { name, args, tool, context }: PreparedCall,
  { task, toolRegistry }: CallEnvironment,
  stepSignal: AbortSignal,
): Promise<ToolResult> {
  const run = (signal: AbortSignal) => toolRegistry.executeTool(name, args, { ...context, signal })
  const work = (tool ? withToolTimeout(tool, stepSignal, run) : run(stepSignal)).catch(
    (error: unknown): ToolResult => {
      if (error instanceof OutsidePathError) context.onOutsidePath?.(error.path)
      return { success: false, error: messageOf(error) }
    },
  )
  const running = runningTask(task.taskId)?.runningCalls
  running?.add(work)
  void work.then(() => running?.delete(work))
  return work
}

const maxContentLength = 1_000_000

async function readStateBefore(
  { effects: { reads, writes } }: PreparedCall,
  { memory, task, earlierCalls }: CallEnvironment,
) {
  const times = reads.map(async (path) => [path, await getFileMtimeMs(path)] as const)
  const readTimes = new Map(await Promise.all(times))
  const [target] = writes
  if (!target || writes.length > 1) return { readTimes }
  const beforeContent = await readText(target).then(
    ({ content }) => content,
    (error: unknown) => (isMissing(error) ? null : undefined),
  )
  const isKept = beforeContent === null || (beforeContent?.length ?? Infinity) <= maxContentLength
  const seen = memory.fileReadCache.get(target)
  const hadUnseenChanges =
    seen && (await isChangedByOthers(target, seen, [...task.toolExecutions, ...earlierCalls]))
  return { readTimes, hadUnseenChanges, ...(isKept && { beforeContent }) }
}
