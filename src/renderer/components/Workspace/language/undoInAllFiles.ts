import type { monaco } from '../../CodeEditor/monaco'
import { replaceText } from '../../CodeEditor/replaceText'
import { showToast } from '../../controls/overlays/Toast'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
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

/** Older changes can only be undone file by file. */
const MAX_CHANGES = 20
const stopListening: (() => void)[] = []

/** Makes undoing a change of several files in one of them undo it in all, and redoing it redo it in all. */
export function undoInAllFiles(files: ChangedFile[]): void {
  if (files.length < 2) return
  let isSwitching = false
  const follow = (to: State, done: ChangedFile) => {
    if (isSwitching || done.open?.model.getAlternativeVersionId() !== done.open?.[to]) return
    isSwitching = true
    const others = files.filter((file) => file !== done)
    void switchFiles(others, to) // changes the open files before it returns
    isSwitching = false
  }
  const listeners = files.flatMap(
    (file) =>
      file.open?.model.onDidChangeContent(({ isUndoing, isRedoing }) => {
        if (isUndoing || isRedoing) follow(isUndoing ? 'before' : 'after', file)
      }) ?? [],
  )
  stopListening.push(() => listeners.forEach((listener) => listener.dispose()))
  if (stopListening.length > MAX_CHANGES) stopListening.shift()!()
}

/** Writes to closed files one change after another, because the user may redo a change while it is being undone. */
const closedFiles = new KeyedQueue()

/** Leaves files as they are that have been changed since, and names them. */
async function switchFiles(files: ChangedFile[], to: State): Promise<void> {
  const open = files.filter(({ path }) => modelForPath(path))
  const closed = files.filter((file) => !open.includes(file))
  const results = open.map((file) => switchOpen(file, to)) // before the user can type again
  await closedFiles.run('', async () => {
    for (const file of closed) results.push(await switchClosed(file, to).catch(() => false))
  })
  const changed = [...open, ...closed].filter((_, at) => !results[at]).map(({ path }) => fileNameOf(path))
  const done = `${to === 'before' ? '已撤销' : '已重做'}另外 ${files.length - changed.length} 个文件中的同一次更改`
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

async function switchClosed(file: ChangedFile, to: State): Promise<boolean> {
  const found = await readInEncoding(file.path)
  if ('error' in found || found.content !== file[to === 'before' ? 'after' : 'before']) return false
  return (await writeInEncoding(file.path, file[to], found.version)).success
}
