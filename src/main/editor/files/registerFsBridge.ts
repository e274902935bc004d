/*
 * Answers the file calls of the windows by passing them to the entry operations, with each path
 * made absolute first. Reads and changes of a window share one queue, while copies wait in
 * another. Reading answers with the result or an `error`, changing with an operation result, so a
 * failure reaches the window as data. Watched folders report back by events, outside the queue.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileChange } from '../../../shared/hostApi/workspace'
import { failure, operationResult, type OperationResult } from '../../../shared/result'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { ignoreMissing } from '../../base/files/fileEntry'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { watchFolder } from '../../workspace/watch/watchFolder'
import { WindowWatches } from '../../workspace/watch/WindowWatches'
import { absolutePath } from '../../workspace/folders/pathRules'
import { copyEntry, listEntries, removeEntry, renameEntry, statEntry, writeBytes } from './entries'

/** Registers `fsBridge.*`. The calls of a window run in their order, because one may depend on another. */
export function registerFsBridge(bridge: Bridge): void {
  const queue = new KeyedQueue()
  // The key is taken when the call arrives, not when its turn comes. Window 1 queues under `1` and
  // its copies under `copies 1`, so windows don't wait for each other.
  const inOrder = <Answer>(action: () => Promise<Answer>) =>
    queue.run(String(bridge.callingWindow()?.id), action)
  // The error is caught outside the queue, and only its text is passed on, without a `success`
  // field.
  const read = <Answer>(action: () => Promise<Answer>) =>
    inOrder(action).catch((error: unknown) => ({ error: failure(error).error }))
  const done = (action: () => Promise<unknown>) => operationResult(() => inOrder(action))

  bridge.handle('fsBridge', {
    stat: (path) => read(() => statEntry(absolutePath(path))),
    // Follows links, unlike `stat` above: a link whose target is gone doesn't exist here, though
    // `stat` still describes it.
    exists: (path) =>
      read(async () => ({
        exists: (await stat(absolutePath(path)).catch(ignoreMissing)) !== undefined,
      })),
    readFile: (path) => read(async () => ({ data: await readFile(absolutePath(path)) })),
    writeFile: (path, bytes) => done(() => writeBytes(absolutePath(path), bytes)),
    readDir: (path) => read(async () => ({ entries: await listEntries(absolutePath(path)) })),
    createDir: (path) => done(() => mkdir(absolutePath(path), { recursive: true })),
    delete: (path, recursive) => done(() => removeEntry(absolutePath(path), recursive)),
    rename: (from, to) => done(() => renameEntry(absolutePath(from), absolutePath(to))),
    // Copying a large folder can take minutes, so only other copies wait for it.
    copy: (from, to, isNew) =>
      operationResult(() =>
        queue.run(`copies ${bridge.callingWindow()?.id}`, () =>
          copyEntry(absolutePath(from), absolutePath(to), isNew),
        ),
      ),
    ...watching(bridge, done),
  })
}

function watching(bridge: Bridge, done: (action: () => Promise<unknown>) => Promise<OperationResult>) {
  const watches = new WindowWatches()
  const start = (window: ShellWindow, folder: string) => {
    const root = absolutePath(folder)
    const onChange = ({ event, filename }: Pick<FileChange, 'event' | 'filename'>) => {
      const path = join(root, filename)
      const made = event === 'rename' ? 'add' : 'change'
      // An event `rename` stands for both appearing and disappearing, so the disk decides. It is
      // asked when the report arrives: a file created and removed before that is reported as
      // `delete`.
      const type = existsSync(path) ? made : 'delete'
      bridge.send(window, 'fsBridge', 'onFileChanged', { path, type, event })
    }
    // The watch is registered under the folder as the window wrote it, and `unwatchDir` passes its
    // text on in the same way. Only the watching itself uses the absolute path.
    watches.start(window, folder, (onEnd) =>
      watchFolder(root, { onChanges: (changes) => changes.forEach(onChange), onEnd, withGenerated: true }),
    )
  }
  return {
    watchDir: (folder) => {
      // The window is determined before the action enters the queue. It may close while waiting,
      // so `isClosed` is checked only when the watch is about to start.
      const window = bridge.callingWindow()
      return done(async () => window && !window.isClosed && start(window, folder))
    },
    unwatchDir: (folder) => {
      const window = bridge.callingWindow()
      return done(async () => window && watches.stop(window, folder))
    },
  } satisfies PartOf<'fsBridge'>
}
