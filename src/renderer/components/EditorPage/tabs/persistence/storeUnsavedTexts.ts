import type { StoredRecord } from '../../../../../shared/hostApi/database'
import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { currentUserKey } from '../../../../services/session/currentUserKey'
import { storeWithRetry } from '../../../../storage/storeWithRetry'
import { monaco } from '../../../CodeEditor/monaco'
import { useFolder } from '../../folder/useFolder'
import { fileVersionOf, modelOf, tabIdOf, textOf } from '../models'
import { tabById, useTabs, type EditorTab } from '../useTabs'
import type { Edits, StoredText } from './lateEdits'

export const RECORDS = 'unsaved_texts'
/** The delay between typing and storing the text. */
const DELAY_MS = 400
/**
 * The prefix of the localStorage keys for text that was typed
 * just before a page was closed. Followed by the tab's id.
 */
export const CLOSING_TEXT_KEY = 'unsavedText '
/** For longer texts, only the last edits are put into localStorage. */
const MAX_KEPT_WHOLE = 50_000

/** Describes a tab with unsaved text. */
export interface UnsavedTab extends StoredRecord {
  name: string
  path?: string
  /** The file's version when it was last read or saved. */
  fileVersion?: string
  /** The folder that was open. */
  folder: Workspace | null
  /** The name of the lock that the page holds while it has the tab open. */
  page: string
  /** The user who typed the text; undefined in records of earlier versions. */
  userKey?: string
}

export type TextRecord = UnsavedTab & StoredText
/** Edits that were made to a long text after it was last stored. */
export type EditsRecord = UnsavedTab & { edits: Edits }

/**
 * Held as long as this page lives, however it ends. Unsaved text whose page holds no lock has to be restored.
 */
const pageLock = `unsaved texts of ${crypto.randomUUID()}`
void navigator.locks.request(pageLock, () => new Promise(() => {}))

/** The edits in each tab since its text was last stored or saved. */
const unstoredEdits = new Map<string, Edits>()

/** Stores unsaved text while the user types, until it is saved or its tab is closed. */
export function storeUnsavedTexts(): void {
  const typed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const store = (id: string) => storeWithRetry(storedName(id), () => storeText(id))
  const storeTyped = () => {
    timer = undefined
    for (const id of typed)
      if (tabById(id)?.isModified) store(id)
      else dropEdits(id) // the text was replaced by the file's
    typed.clear()
  }
  const listen = (model: monaco.editor.ITextModel) =>
    model.onDidChangeContent(({ changes }) => {
      const id = tabIdOf(model)
      if (!id) return
      addEdits(id, changes)
      typed.add(id)
      timer ??= setTimeout(storeTyped, DELAY_MS)
    })
  monaco.editor.onDidCreateModel(listen)
  monaco.editor.getModels().forEach(listen)
  useTabs.subscribe(({ tabs }, { tabs: before }) => {
    if (tabs === before) return
    for (const { id, path } of before.filter(({ isModified }) => isModified)) {
      const tab = tabById(id)
      if (!tab?.isModified) deleteStored(id)
      else if (tab.path !== path) store(id)
    }
  })
  window.addEventListener('beforeunload', storeClosingTexts)
}

const storedName = (id: string) => `unsaved text ${id}`

function addEdits(id: string, changes: monaco.editor.IModelContentChange[]): void {
  const edits = unstoredEdits.get(id) ?? { count: 0, latest: [] }
  if (edits.latest.length === 0) edits.fileVersion = fileVersionOf(id)
  edits.count += changes.length
  for (const { rangeOffset: at, rangeLength: length, text } of changes)
    edits.latest.push({ at, length, text })
  unstoredEdits.set(id, edits)
}

/** Removes the edits that have been stored: the first `count`. */
function dropEdits(id: string, count = Infinity): void {
  const edits = unstoredEdits.get(id)
  if (edits) edits.latest.splice(0, edits.latest.length - Math.max(0, edits.count - count))
}

const recordOf = ({ id, name, path }: EditorTab): UnsavedTab => ({
  id,
  name,
  path,
  fileVersion: fileVersionOf(id),
  folder: useFolder.getState().folder,
  page: pageLock,
  userKey: currentUserKey(),
})

/** Stores a tab's current text. */
export async function storeText(id: string): Promise<void> {
  const tab = tabById(id)
  if (!tab?.isModified) return
  const count = unstoredEdits.get(id)?.count ?? 0
  await hostApi.database.create(RECORDS, { ...recordOf(tab), text: textOf(id), count }, [])
  dropEdits(id, count)
}

/**
 * Puts the last edits into localStorage when the page is closed, because the browser doesn't wait for
 * requests to the main process.
 */
function storeClosingTexts(): void {
  for (const tab of useTabs.getState().tabs) {
    const edits = unstoredEdits.get(tab.id)
    if (!tab.isModified || !edits?.latest.length) continue
    const isLong = modelOf(tab.id)!.getValueLength() > MAX_KEPT_WHOLE
    const closingText = isLong ? { edits } : { text: textOf(tab.id), count: edits.count }
    try {
      localStorage.setItem(CLOSING_TEXT_KEY + tab.id, JSON.stringify({ ...recordOf(tab), ...closingText }))
    } catch {
      void storeText(tab.id) // too long for localStorage
    }
  }
}

function deleteStored(id: string): void {
  dropEdits(id)
  storeWithRetry(storedName(id), () => hostApi.database.delete(RECORDS, id))
  localStorage.removeItem(CLOSING_TEXT_KEY + id)
}
