import { mkdir, readFile, stat } from 'node:fs/promises'
import { failure, type OperationResult } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { absolutePath } from '../../workspace/folders/pathRules'
import { copyEntry, renameEntry, statEntry } from './entries'

/** Answers `fsBridge.*`. What a window asks for is done in that order, since one call may build on another. */
export function registerFsBridge(bridge: Bridge): void {
  const queue = new KeyedQueue()
  const inOrder = <Answer>(action: () => Promise<Answer>) =>
    queue.run(String(bridge.callingWindow()?.id), action)
  const answered = <Answer>(action: () => Promise<Answer>) =>
    inOrder(action).catch((error: unknown) => ({ error: failure(error).error }))
  const done = (action: () => Promise<unknown>): Promise<OperationResult> =>
    inOrder(action).then(() => ({ success: true as const }), failure)

  bridge.handle('fsBridge', {
    stat: (path) => answered(() => statEntry(absolutePath(path))),
    exists: (path) =>
      answered(async () => ({
        exists: (await stat(absolutePath(path)).catch(ignoreAbsent)) !== undefined,
      })),
    readFile: (path) => answered(async () => ({ data: await readFile(absolutePath(path)) })),
    createDir: (path) => done(() => mkdir(absolutePath(path), { recursive: true })),
    rename: (from, to) => done(() => renameEntry(absolutePath(from), absolutePath(to))),
    // A large folder takes minutes: only the next copy waits for it.
    copy: (from, to, isNew) =>
      queue
        .run(`copies ${bridge.callingWindow()?.id}`, () =>
          copyEntry(absolutePath(from), absolutePath(to), isNew),
        )
        .then(() => ({ success: true as const }), failure),
  })
}
