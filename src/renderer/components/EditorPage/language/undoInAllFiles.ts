import { inParallel } from '../../../../shared/inParallel'
import type { monaco } from '../../CodeEditor/monaco'
import { replaceText } from '../../CodeEditor/replaceText'
import { showToast } from '../../controls/overlays/Toast'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { readInEncoding, writeInEncoding } from '../tabs/encodings'
import { modelForPath } from '../tabs/models'

type State = 'before' | 'after'

/** A file's texts before and after one change of several files. */
export interface ChangedFile extends Record<State, string> {
  path: string
  /** For a file that was open: the model with its `getAlternativeVersionId` before and after the change. */
  open?: { model: monaco.editor.ITextModel } & Record<State, number>
}

/** How many closed files are changed at the same time. */
export const filesAtOnce = 8

/** Older changes can only be undone file by file. */
const MAX_CHANGES = 20
const stopListening: (() => void)[] = []

/**
 * Makes undoing a change of several files in one of them undo it in all, and redoing it redo it in all. `closed` are
 * those that no tab had open, and is complete once `changing` has ended.
 */
export function undoInAllFiles(
  open: readonly ChangedFile[],
  closed: readonly ChangedFile[],
  changing: Promise<void>,
): void {
  let isSwitching = false
  let switched = changing
  const follow = (to: State, done: ChangedFile) => {
    if (isSwitching || done.open?.model.getAlternativeVersionId() !== done.open?.[to]) return
    const shown = open.filter((file) => file !== done && modelForPath(file.path))
    isSwitching = true
    const results = new Map(shown.map((file) => [file, switchOpen(file, to)])) // before the user can type again
    isSwitching = false
    switched = switched.then(async () => {
      const others = [...open, ...closed].filter((file) => file !== done && !results.has(file))
      await inParallel(others, filesAtOnce, async (file) => {
        const change = modelForPath(file.path) ? switchOpen : switchClosed
        results.set(file, await change(file, to))
      })
      report(results, to)
    })
  }
  const listeners = open.flatMap(
    (file) =>
      file.open?.model.onDidChangeContent(({ isUndoing, isRedoing }) => {
        if (isUndoing || isRedoing) follow(isUndoing ? 'before' : 'after', file)
      }) ?? [],
  )
  stopListening.push(() => listeners.forEach((listener) => listener.dispose()))
  if (stopListening.length > MAX_CHANGES) stopListening.shift()!()
}

/** Tells the user which files have been changed since, and so were left as they are. */
function report(results: Map<ChangedFile, boolean>, to: State): void {
  if (results.size === 0) return
  const changed = [...results].flatMap(([{ path }, isDone]) => (isDone ? [] : fileNameOf(path)))
  const done = `${to === 'before' ? '已撤销' : '已重做'}另外 ${results.size - changed.length} 个文件中的同一次更改`
  showToast(changed.length > 0 ? `⚠️ ${done}；之后又有改动，保持原样: ${changed.join('、')}` : `✅ ${done}`)
}

function switchOpen(file: ChangedFile, to: State): boolean {
  const from = to === 'before' ? 'after' : 'before'
  const model = modelForPath(file.path)!
  if (file.open?.model === model && model.getAlternativeVersionId() === file.open[from])
    void model[to === 'before' ? 'undo' : 'redo']()
  else if (model.getValue() === file[from]) replaceText(model, file[to])
  else return false
  return true
}

async function switchClosed({ path, ...texts }: ChangedFile, to: State): Promise<boolean> {
  try {
    const found = await readInEncoding(path)
    if ('error' in found || found.content !== texts[to === 'before' ? 'after' : 'before']) return false
    return (await writeInEncoding(path, texts[to], found.version)).success
  } catch {
    return false
  }
}
