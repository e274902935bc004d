import { isSuccess } from '../../../tools/registry/isSuccess'
import type { ToolResult } from '../../../tools/registry/types'
import type { BatchSurroundings } from '../BatchSurroundings'
import type { PreparedCall } from '../PreparedCall'
import { checkWrites, type FailedWrites } from '../validation/checkWrites'
import type { WrittenFile } from '../validation/checkWrittenFile'

export interface Judgement {
  success: boolean
  /** The file that it has written, as it was told to. */
  write?: WrittenFile
  /** What is wrong with that file. */
  fault?: FailedWrites
}

export const fieldsOf = (result: ToolResult) => (typeof result === 'string' ? {} : result)

/** A write that has left a broken file did not succeed. */
export async function judgeResult(
  call: PreparedCall,
  result: ToolResult,
  around: BatchSurroundings,
): Promise<Judgement> {
  const success = isSuccess(result)
  const { path, _backupId: backupId } = fieldsOf(result)
  if (!success || call.effects.writes.length === 0 || !path || !backupId) return { success }
  const write = writeOf(call, path, backupId)
  const fault = await judgeWrites(path, around, write)
  return { success: !fault, write, fault }
}

function writeOf({ args }: PreparedCall, path: string, backupId: string): WrittenFile {
  // A tool that gets the whole text gets nothing but that and the path.
  return { path, backupId, isEdit: typeof args.content !== 'string' || Object.keys(args).length > 2 }
}

/**
 * Judges what the batch has written to a file, once it is done with that file: edits may only fit together. One that is
 * written in parts is judged when its task is done.
 */
export async function judgeWrites(
  path: string,
  around: BatchSurroundings,
  last?: WrittenFile,
): Promise<FailedWrites | undefined> {
  const { unjudged } = around.trace
  const writes = [...(unjudged.get(path) ?? []), ...(last ? [last] : [])]
  unjudged.delete(path)
  if (writes.length === 0) return undefined
  if (around.isWrittenAgain(path)) return void unjudged.set(path, writes)
  if (around.earlierCalls.some(({ missed }) => missed?.files?.includes(path))) return undefined
  const fault = await checkWrites(writes)
  for (const notice of fault?.notices ?? []) around.stream.emitOperation(notice)
  return fault
}

/**
 * The time of a call whose file has just been restored: a later change of the file makes up for the call, the restored
 * file doesn't. File times are finer than the clock.
 */
export const afterRestoring = () => Date.now() + 1
