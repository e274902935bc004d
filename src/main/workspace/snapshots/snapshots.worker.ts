/*
 * Does the snapshot work in a worker thread, so that reading and copying files doesn't block the
 * thread that sends the requests. The `kind` of a request picks one method of a shared
 * `SnapshotFolders`, and what this method returns is the answer. A new request needs a member in
 * the union and a case in the switch.
 */
import { workerData } from 'node:worker_threads'
import { answerRequests } from '../../base/processes/RequestWorker'
import type { Change, Snapshot } from './snapshot'
import { type Needs, SnapshotFolders } from './SnapshotFolders'

export type SnapshotRequest =
  | { kind: 'take'; folders: readonly string[]; named: readonly string[]; deleted: readonly string[] }
  | { kind: 'copyMore'; folders: readonly string[] }
  | { kind: 'unkept'; folders: readonly string[]; paths: readonly string[] }
  | { kind: 'flush'; files: readonly string[] }
  | { kind: 'changes'; since: Snapshot }
  | { kind: 'release'; copies: readonly string[] }
  | { kind: 'isFull' }
  | { kind: 'prune'; needs: Needs }

let snapshots: SnapshotFolders | undefined

type Answer = Snapshot | Change[] | string[][] | string[] | boolean | void

answerRequests((request: SnapshotRequest): Answer | Promise<void> => {
  // Created by the first request from the string in `workerData`, then reused, so later requests
  // meet the same object.
  snapshots ??= new SnapshotFolders(workerData as string)
  switch (request.kind) {
    case 'take':
      return snapshots.take(request.folders, request.named, request.deleted)
    case 'copyMore':
      return snapshots.copyMore(request.folders)
    case 'unkept':
      return snapshots.findUnkept(request.folders, request.paths)
    case 'flush':
      return snapshots.flush(request.files)
    case 'changes':
      return snapshots.changesSince(request.since)
    case 'release':
      return snapshots.release(request.copies)
    case 'isFull':
      return snapshots.isFull()
    case 'prune':
      return snapshots.prune(request.needs)
  }
})
