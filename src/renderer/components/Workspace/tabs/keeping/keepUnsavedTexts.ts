import type { StoredRecord } from '../../../../../shared/hostApi/database'
import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { keepStored } from '../../../../storage/keepStored'
import { monaco } from '../../../CodeEditor/monaco'
import { useFolder } from '../../folder/useFolder'
import { fileVersionOf, modelOf, tabIdOf, textOf } from '../models'
import { tabById, useTabs, type EditorTab } from '../useTabs'
import type { Edits, KeptText } from './lateEdits'

export const RECORDS = 'unsaved_texts'
/** Between a key and the record that has it. */
const DELAY_MS = 400
/** Before a tab's id: where the browser keeps what was typed there last. */
export const LAST_WORDS = 'unsavedText '
/** Of a longer text it keeps only the last edits. */
const MOST_KEPT_WHOLE = 50_000

/** Of a tab with a text that isn't in its file yet. */
export interface UnsavedTab extends StoredRecord {
  name: string
  path?: string
  /** Of the file, when it was last read or written. */
  fileVersion?: string
  /** In which it was worked on. */
  folder: Workspace | null
  /** The lock of the page that has it open. */
  page: string
}

export type TextRecord = UnsavedTab & KeptText
/** What was typed into a long text after that. */
export type EditsRecord = UnsavedTab & { edits: Edits }

/** Held for as long as this page lives, however it ends: texts of a page without its lock want bringing back. */
const pageLock = `unsaved texts of ${crypto.randomUUID()}`
void navigator.locks.request(pageLock, () => new Promise(() => {}))

/** What was typed into each tab since its text was last kept or saved. */
const typedSince = new Map<string, Edits>()

/** Keeps what is typed, while it is typed, until it is saved or its tab is closed. */
export function keepUnsavedTexts(): void {
  const typed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const keep = (id: string) => keepStored(storedName(id), () => keepText(id))
  const keepTyped = () => {
    timer = undefined
    for (const id of typed)
      if (tabById(id)?.isModified) keep(id)
      else dropEdits(id) // the file's own text was taken over
    typed.clear()
  }
  const listen = (model: monaco.editor.ITextModel) =>
    model.onDidChangeContent(({ changes }) => {
      const id = tabIdOf(model)
      if (!id) return
      noteEdits(id, changes)
      typed.add(id)
      timer ??= setTimeout(keepTyped, DELAY_MS)
    })
  monaco.editor.onDidCreateModel(listen)
  monaco.editor.getModels().forEach(listen)
  useTabs.subscribe(({ tabs }, { tabs: before }) => {
    if (tabs === before) return
    for (const { id, path } of before.filter(({ isModified }) => isModified)) {
      const tab = tabById(id)
      if (!tab?.isModified) forget(id)
      else if (tab.path !== path) keep(id)
    }
  })
  window.addEventListener('beforeunload', keepLastWords)
}

const storedName = (id: string) => `unsaved text ${id}`

function noteEdits(id: string, changes: monaco.editor.IModelContentChange[]): void {
  const edits = typedSince.get(id) ?? { count: 0, latest: [] }
  if (edits.latest.length === 0) edits.fileVersion = fileVersionOf(id)
  edits.count += changes.length
  for (const { rangeOffset: at, rangeLength: length, text } of changes)
    edits.latest.push({ at, length, text })
  typedSince.set(id, edits)
}

/** Only those after the first `count` are still to be kept. */
function dropEdits(id: string, count = Infinity): void {
  const edits = typedSince.get(id)
  if (edits) edits.latest.splice(0, edits.latest.length - Math.max(0, edits.count - count))
}

const recordOf = ({ id, name, path }: EditorTab): UnsavedTab => ({
  id,
  name,
  path,
  fileVersion: fileVersionOf(id),
  folder: useFolder.getState().folder,
  page: pageLock,
})

/** Stores what a tab holds now. */
export async function keepText(id: string): Promise<void> {
  const tab = tabById(id)
  if (!tab?.isModified) return
  const count = typedSince.get(id)?.count ?? 0
  await hostApi.database.create(RECORDS, { ...recordOf(tab), text: textOf(id), count }, [])
  dropEdits(id, count)
}

/** The browser closes a window at once: what is still on its way to the program then, behind a long text, gets lost. */
function keepLastWords(): void {
  for (const tab of useTabs.getState().tabs) {
    const edits = typedSince.get(tab.id)
    if (!tab.isModified || !edits?.latest.length) continue
    const isLong = modelOf(tab.id)!.getValueLength() > MOST_KEPT_WHOLE
    const lastWords = isLong ? { edits } : { text: textOf(tab.id), count: edits.count }
    try {
      localStorage.setItem(LAST_WORDS + tab.id, JSON.stringify({ ...recordOf(tab), ...lastWords }))
    } catch {
      void keepText(tab.id) // too long for there
    }
  }
}

function forget(id: string): void {
  dropEdits(id)
  keepStored(storedName(id), () => hostApi.database.delete(RECORDS, id))
  localStorage.removeItem(LAST_WORDS + id)
}
