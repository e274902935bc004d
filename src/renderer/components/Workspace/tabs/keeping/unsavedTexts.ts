import type { StoredRecord } from '../../../../../shared/hostApi/database'
import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { languageForFileName } from '../../../../fileTypes/fileTypes'
import { isStored, keepStored } from '../../../../storage/keepStored'
import { monaco } from '../../../CodeEditor/monaco'
import { useFolder } from '../../folder/useFolder'
import { fileVersionOf, modelOf, setFileVersion, tabIdOf, textOf } from '../models'
import { openUntitledTab } from '../newFile'
import { tabFor } from '../openFile'
import { replaceText } from '../replaceText'
import { changeTab, tabById, useTabs } from '../useTabs'

const RECORDS = 'unsaved_texts'
/** Between a key and the record that has it. */
const DELAY_MS = 400

/** What was typed into a tab and isn't in its file yet. */
interface UnsavedText extends StoredRecord {
  /** The tab's. */
  id: string
  name: string
  path?: string
  text: string
  /** Of the file, when it was last read or written. */
  fileVersion?: string
  /** In which it was worked on. */
  folder: Workspace | null
  /** The lock of the page that has it open. */
  page: string
}

/** Held for as long as this page lives, however it ends: texts of a page without its lock want bringing back. */
const pageLock = `unsaved texts of ${crypto.randomUUID()}`
void navigator.locks.request(pageLock, () => new Promise(() => {}))

/** Keeps what is typed, while it is typed, until it is saved or its tab is closed. */
export function keepUnsavedTexts(): void {
  const typed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const keepTyped = () => {
    timer = undefined
    for (const id of typed) if (tabById(id)?.isModified) keepStored(storedName(id), () => write(id))
    typed.clear()
  }
  const listen = (model: monaco.editor.ITextModel) =>
    model.onDidChangeContent(() => {
      const id = tabIdOf(model)
      if (id) typed.add(id)
      timer ??= setTimeout(keepTyped, DELAY_MS)
    })
  /** What waits for its turn would come too late. */
  const keepAtOnce = () => {
    for (const { id, isModified } of useTabs.getState().tabs)
      if (isModified && (typed.has(id) || !isStored(storedName(id)))) void write(id)
  }
  monaco.editor.onDidCreateModel(listen)
  monaco.editor.getModels().forEach(listen)
  useTabs.subscribe(({ tabs }, { tabs: before }) => {
    if (tabs === before) return
    for (const { id, isModified } of before) if (isModified && !tabById(id)?.isModified) forget(id)
  })
  window.addEventListener('beforeunload', keepAtOnce)
}

const storedName = (id: string) => `unsaved text ${id}`

async function write(id: string): Promise<void> {
  const tab = tabById(id)
  if (!tab?.isModified) return
  const record: UnsavedText = {
    id,
    name: tab.name,
    path: tab.path,
    text: textOf(id),
    fileVersion: fileVersionOf(id),
    folder: useFolder.getState().folder,
    page: pageLock,
  }
  await hostApi.database.create(RECORDS, record, [])
}

function forget(id: string): void {
  keepStored(storedName(id), () => hostApi.database.delete(RECORDS, id))
}

interface BroughtBack {
  tabIds: string[]
  /** In which the latest of them was worked on. */
  folder: Workspace | null
}

/** Opens again what was typed in pages that are gone: closed, crashed or killed. One page at a time does so. */
export const bringBackUnsavedTexts = (): Promise<BroughtBack> =>
  navigator.locks.request('unsaved texts', async () => {
    const { held = [] } = await navigator.locks.query()
    const { items } = await hostApi.database.findAll(RECORDS)
    const left = items.filter(isUnsavedText).filter(({ page }) => !held.some(({ name }) => name === page))
    const tabIds: string[] = []
    for (const text of left) tabIds.push(await bringBack(text))
    return { tabIds, folder: left.at(-1)?.folder ?? null }
  })

const isUnsavedText = (record: StoredRecord): record is UnsavedText =>
  typeof record.text === 'string' && typeof record.name === 'string'

/** The former record goes once a new one has the text. */
async function bringBack(unsaved: UnsavedText): Promise<string> {
  const id = await tabToTypeIn(unsaved)
  if (textOf(id) !== unsaved.text) {
    const fileVersion = fileVersionOf(id)
    replaceText(modelOf(id)!, unsaved.text)
    if (unsaved.fileVersion && unsaved.fileVersion !== fileVersion) {
      setFileVersion(id, unsaved.fileVersion)
      changeTab(id, { isOutdated: fileVersion !== undefined })
    }
    await write(id)
  }
  await hostApi.database.delete(RECORDS, unsaved.id)
  return id
}

/** That of the file, if it can still be changed. A file that has gone comes back by saving. */
async function tabToTypeIn({ name, path }: UnsavedText): Promise<string> {
  const open = path && (await tabFor(path, name).catch(() => undefined))
  if (open) {
    const { kind, readOnly } = tabById(open.id)!
    if (kind === 'text' && !readOnly) return open.id
  }
  const id = openUntitledTab(name)
  if (!open) changeTab(id, { path, language: languageForFileName(name), isGone: path !== undefined })
  return id
}
