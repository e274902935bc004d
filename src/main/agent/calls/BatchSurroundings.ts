import type { CallSurroundings } from './PreparedCall'
import type { WrittenFile } from './validation/checkWrittenFile'

/** The results of a batch of calls so far. */
export interface BatchTrace {
  /** The successful writes. */
  writes: WrittenFile[]
  /** Writes that aren't checked yet, because a later call of the batch writes to the same file, by path. */
  unjudged: Map<string, WrittenFile[]>
  /** Changes that the page hasn't been notified of, each with the file that must be checked first. */
  untold: { path?: string; tell: () => Promise<void> }[]
  /** The files that the batch reads. */
  reads: ReadonlySet<string>
  /** The remaining characters for related files, which are shown along with a file that was read. */
  roomForRelatives: number
  /** Whether the user has skipped a call. Later calls then don't start. */
  isSkipped: boolean
}

export interface BatchSurroundings extends CallSurroundings {
  trace: BatchTrace
  /** Whether a later call of the batch writes to the file. */
  isWrittenAgain(path: string): boolean
}

/** Notifies the page of changes, in order. An edit that may still be undone is reported after its file was checked. */
export function tellChanges({
  trace,
  pendingUpdates,
}: Pick<BatchSurroundings, 'trace' | 'pendingUpdates'>): void {
  const isOpen = ({ path }: { path?: string }) => path !== undefined && trace.unjudged.has(path)
  const judged = trace.untold.filter((change) => !isOpen(change))
  trace.untold = trace.untold.filter(isOpen)
  const telling = async () => {
    for (const { tell } of judged) await tell()
  }
  if (judged.length > 0) pendingUpdates.push(telling())
}
