import type { StoredRecord } from '../../../../../shared/hostApi/database'
import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { languageForFileName } from '../../../../fileTypes/fileTypes'
import { keepStored } from '../../../../storage/keepStored'
import { monaco } from '../../../CodeEditor/monaco'
import { useFolder } from '../../folder/useFolder'
import { fileVersionOf, modelOf, setFileVersion, tabIdOf, textOf } from '../models'
import { openUntitledTab } from '../newFile'
import { tabFor } from '../openFile'
import { replaceText } from '../replaceText'
import { changeTab, tabById, useTabs, type EditorTab } from '../useTabs'
import { withLateEdits, type Edits, type KeptText } from './lateEdits'

const RECORDS = 'unsaved_texts'
/** Between a key and the record that has it. */
const DELAY_MS = 400
/** The browser closes a window at once: a longer text that is sent then gets lost. */
const MOST_SENT_AT_END = 50_000

/** Of a tab with a text that isn't in its file yet. */
interface UnsavedTab extends StoredRecord {
  tabId: string
  name: string
  path?: string
  /** Of the file, when it was last read or written. */
  fileVersion?: string
  /** In which it was worked on. */
  folder: Workspace | null
  /** The lock of the page that has it open. */
  page: string
}

type TextRecord = UnsavedTab & KeptText
/** What was typed into a long text after that, sent while the window closes. */
type LateRecord = UnsavedTab & { edits: Edits }

/** Held for as long as this page lives, however it ends: texts of a page without its lock want bringing back. */
const pageLock = `unsaved texts of ${crypto.randomUUID()}`
void navigator.locks.request(pageLock, () => new Promise(() => {}))

/** What was typed into each tab since its text was last kept or saved. */
const typedSince = new Map<string, Edits>()
/** Tabs of which there is a `LateRecord`. */
const late = new Set<string>()

/** Keeps what is typed, while it is typed, until it is saved or its tab is closed. */
export function keepUnsavedTexts(): void {
  const typed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const keep = (id: string) => keepStored(storedName(id), () => write(id))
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
  window.addEventListener('beforeunload', writeAtEnd)
}

const storedName = (id: string) => `unsaved text ${id}`

const lateId = (id: string) => `${id} late`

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

const recordOf = ({ id, name, path }: EditorTab): Omit<UnsavedTab, 'id'> => ({
  tabId: id,
  name,
  path,
  fileVersion: fileVersionOf(id),
  folder: useFolder.getState().folder,
  page: pageLock,
})

async function write(id: string): Promise<void> {
  const tab = tabById(id)
  if (!tab?.isModified) return
  const count = typedSince.get(id)?.count ?? 0
  await hostApi.database.create(RECORDS, { ...recordOf(tab), id, text: textOf(id), count }, [])
  dropEdits(id, count)
}

/** What waits for its turn would come too late. */
function writeAtEnd(): void {
  for (const tab of useTabs.getState().tabs) {
    const edits = typedSince.get(tab.id)
    if (!tab.isModified || !edits?.latest.length) continue
    if (modelOf(tab.id)!.getValueLength() <= MOST_SENT_AT_END) void write(tab.id)
    else {
      late.add(tab.id)
      void hostApi.database.create(RECORDS, { ...recordOf(tab), id: lateId(tab.id), edits }, [])
    }
  }
}

function forget(id: string): void {
  dropEdits(id)
  keepStored(storedName(id), () => hostApi.database.delete(RECORDS, id))
  if (late.delete(id)) void hostApi.database.delete(RECORDS, lateId(id))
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
    const left = items.filter(isUnsavedTab).filter(({ page }) => !held.some(({ name }) => name === page))
    const tabIds: string[] = []
    for (const id of new Set(left.map(({ tabId }) => tabId)))
      tabIds.push(await bringBack(left.filter(({ tabId }) => tabId === id)))
    return { tabIds, folder: left.at(-1)?.folder ?? null }
  })

const isUnsavedTab = (record: StoredRecord): record is UnsavedTab =>
  typeof record.tabId === 'string' && typeof record.name === 'string'

/** The former records of a tab go once a new one has its text. */
async function bringBack(records: UnsavedTab[]): Promise<string> {
  const unsaved = records[0]!
  const kept = records.find((record): record is TextRecord => 'text' in record)
  const late = records.find((record): record is LateRecord => 'edits' in record)
  const id = await tabToTypeIn(unsaved)
  const fileVersion = fileVersionOf(id)
  const text = withLateEdits(
    kept,
    late?.edits,
    late?.edits.fileVersion === fileVersion ? textOf(id) : undefined,
  )
  if (text !== undefined && text !== textOf(id)) {
    replaceText(modelOf(id)!, text)
    if (unsaved.fileVersion && unsaved.fileVersion !== fileVersion) {
      setFileVersion(id, unsaved.fileVersion)
      changeTab(id, { isOutdated: fileVersion !== undefined })
    }
    await write(id)
  }
  for (const record of records) await hostApi.database.delete(RECORDS, record.id)
  return id
}

/**
 * That of the file, if it can still be changed and has no other unsaved text, from another window. A file that has gone
 * comes back by saving.
 */
async function tabToTypeIn({ name, path }: UnsavedTab): Promise<string> {
  const open = path && (await tabFor(path, name).catch(() => undefined))
  if (open) {
    const { kind, readOnly, isModified } = tabById(open.id)!
    if (kind === 'text' && !readOnly && !isModified) return open.id
  }
  const id = openUntitledTab(name)
  changeTab(id, { language: languageForFileName(name), ...(!open && { path, isGone: path !== undefined }) })
  return id
}
