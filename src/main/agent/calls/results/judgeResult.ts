import { isSuccess } from '../../../tools/registry/isSuccess'
import type { ToolResult } from '../../../tools/registry/types'
import type { BatchEnvironment } from '../BatchEnvironment'
import type { PreparedCall } from '../PreparedCall'
import { checkWrites, type FailedWrites } from '../validation/checkWrites'
import type { WrittenFile } from '../validation/checkWrittenFile'

export interface Judgement {
  success: boolean
  /** The file that the call has written. */
  write?: WrittenFile
  /** The errors in that file. */
  fault?: FailedWrites
}

export const fieldsOf = (result: ToolResult) => (typeof result === 'string' ? {} : result)

/** Determines whether a call has succeeded. A write that leaves an invalid file has not. */
export async function judgeResult(
  call: PreparedCall,
  result: ToolResult,
  env: BatchEnvironment,
): Promise<Judgement> {
  const success = isSuccess(result)
  const { path, _backupId: backupId } = fieldsOf(result)
  if (!success || call.effects.writes.length === 0 || !path || !backupId) return { success }
  const write = writeOf(call, path, backupId)
  const fault = await judgeWrites(path, env, write)
  return { success: !fault, write, fault }
}

function writeOf({ args }: PreparedCall, path: string, backupId: string): WrittenFile {
  // A call with only a path and the content replaces the whole file.
  return { path, backupId, isEdit: typeof args.content !== 'string' || Object.keys(args).length > 2 }
}

/**
 * Checks a file after the last write of the batch, because edits may only be valid together. A file that is written in
 * parts is checked at the end of the task.
 */
export async function judgeWrites(
  path: string,
  env: BatchEnvironment,
  last?: WrittenFile,
): Promise<FailedWrites | undefined> {
  const { unchecked } = env.trace
  const writes = [...(unchecked.get(path) ?? []), ...(last ? [last] : [])]
  unchecked.delete(path)
  if (writes.length === 0) return undefined
  if (env.isWrittenAgain(path)) return void unchecked.set(path, writes)
  if (env.earlierCalls.some(({ missed }) => missed?.files?.includes(path))) return undefined
  const fault = await checkWrites(writes)
  for (const notice of fault?.notices ?? []) env.stream.emitOperation(notice)
  return fault
}

/**
 * Returns the time for the record of a call whose file was just restored. It must be later than the restored file's
 * time, so that the restoring isn't mistaken for a successful change.
 */
export const afterRestoring = () => Date.now() + 1
