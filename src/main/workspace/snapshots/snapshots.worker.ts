import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../../shared/result'
import type { Change, Snapshot } from './snapshot'
import { type Needs, SnapshotFolders } from './SnapshotFolders'

export type SnapshotRequest =
  | { kind: 'take'; folders: readonly string[]; named: readonly string[] }
  | { kind: 'changes'; since: Snapshot }
  | { kind: 'release'; copies: readonly string[] }
  | { kind: 'prune'; needs: Needs }

export type SnapshotResponse = { value: Snapshot | Change[] | undefined } | { error: string }

let snapshots: SnapshotFolders | undefined

parentPort!.on('message', ({ id, order }: { id: number; order: SnapshotRequest }) => {
  parentPort!.postMessage({ id, answer: handle(order) })
})

function handle(order: SnapshotRequest): SnapshotResponse {
  try {
    snapshots ??= new SnapshotFolders(workerData as string)
    if (order.kind === 'take') return { value: snapshots.take(order.folders, order.named) }
    if (order.kind === 'changes') return { value: snapshots.changesSince(order.since) }
    if (order.kind === 'release') snapshots.release(order.copies)
    else snapshots.prune(order.needs)
    return { value: undefined }
  } catch (error) {
    return { error: messageOf(error) }
  }
}
