import type { CallEnvironment } from './PreparedCall'
import type { WrittenFile } from './validation/checkWrittenFile'

/** The results of a batch of calls so far. */
export interface BatchTrace {
  /** The successful writes. */
  writes: WrittenFile[]
  /** Writes that aren't checked yet, because a later call of the batch writes to the same file, by path. */
  unchecked: Map<string, WrittenFile[]>
  /** Changes that the page hasn't been notified of, each with the file that must be checked first. */
  unreported: { path?: string; send: () => Promise<void> }[]
  /** The files that the batch reads. */
  reads: ReadonlySet<string>
  /** The remaining characters for related files, which are shown along with a file that was read. */
  roomForRelatedFiles: number
  /** Whether the user has skipped a call. Later calls then don't start. */
  isSkipped: boolean
}

export interface BatchEnvironment extends CallEnvironment {
  trace: BatchTrace
  /** Whether a later call of the batch writes to the file. */
  isWrittenAgain(path: string): boolean
}

/** Notifies the page of changes, in order. An edit that may still be undone is reported after its file was checked. */
export function sendChanges({
  trace,
  pendingUpdates,
}: Pick<BatchEnvironment, 'trace' | 'pendingUpdates'>): void {
  const isOpen = ({ path }: { path?: string }) => path !== undefined && trace.unchecked.has(path)
  const checked = trace.unreported.filter((change) => !isOpen(change))
  trace.unreported = trace.unreported.filter(isOpen)
  const update = async () => {
    for (const { send } of checked) await send()
  }
  if (checked.length > 0) pendingUpdates.push(update())
}
