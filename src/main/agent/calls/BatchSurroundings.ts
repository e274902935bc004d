import type { CallSurroundings } from './PreparedCall'
import type { WrittenFile } from './validation/checkWrittenFile'

/** What a batch has brought about until now. */
export interface BatchTrace {
  /** Those that went well. */
  writes: WrittenFile[]
  /** Writes to files that a later call of the batch writes, too, by their paths. */
  unjudged: Map<string, WrittenFile[]>
  /** How much the model may still be shown of files that it has not asked for. */
  roomForRelatives: number
  /** The user has skipped a call: what stands behind it does not begin. */
  isSkipped: boolean
}

export interface BatchSurroundings extends CallSurroundings {
  trace: BatchTrace
  /** Whether a later call of the batch writes the file. */
  isWrittenAgain(path: string): boolean
}
