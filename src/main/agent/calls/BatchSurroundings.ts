import type { CallSurroundings } from './PreparedCall'
import type { WrittenFile } from './validation/checkWrittenFile'

/** What a batch has brought about until now. */
export interface BatchTrace {
  /** Those that went well. */
  writes: WrittenFile[]
  /** Writes to files that a later call of the batch writes, too, by their paths. */
  unjudged: Map<string, WrittenFile[]>
  /** Changes of which the page has not heard, each with the file by which it is judged. */
  untold: { path?: string; tell: () => Promise<void> }[]
  /** The files that the model has asked to read. */
  reads: ReadonlySet<string>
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

/** Tells the page of changes, in their order. An edit that may still be taken back waits until its file is judged. */
export function tellChanges({ trace, tellings }: Pick<BatchSurroundings, 'trace' | 'tellings'>): void {
  const isOpen = ({ path }: { path?: string }) => path !== undefined && trace.unjudged.has(path)
  const judged = trace.untold.filter((change) => !isOpen(change))
  trace.untold = trace.untold.filter(isOpen)
  const telling = async () => {
    for (const { tell } of judged) await tell()
  }
  if (judged.length > 0) tellings.push(telling())
}
