import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { parseRecord } from '../../../../../shared/record'
import { currentUserKey } from '../../../../services/session/currentUserKey'
import { languageForFileName } from '../../../../fileTypes/fileTypes'
import { openUntitledTab } from '../newFile'
import { tabFor } from '../openFile'
import { fileVersionOf, modelOf, setFileVersion, textOf } from '../models'
import { replaceText } from '../../../CodeEditor/replaceText'
import { changeTab, tabById } from '../useTabs'
import {
  storeText,
  CLOSING_TEXT_KEY,
  RECORDS,
  type EditsRecord,
  type TextRecord,
  type UnsavedTab,
} from './storeUnsavedTexts'
import { withLateEdits } from './lateEdits'

interface RestoredTexts {
  tabIds: string[]
  /** The folder that was open when the latest of them was edited. */
  folder: Workspace | null
}

/**
 * Restores the user's unsaved text of pages that were closed,
 * crashed or killed. A lock lets only one page do so at a time.
 */
export const restoreUnsavedTexts = (): Promise<RestoredTexts> =>
  navigator.locks.request('unsaved texts', async () => {
    const { held = [] } = await navigator.locks.query()
    const { items } = await hostApi.database.findAll(RECORDS)
    const left = [...items, ...allClosingTexts()]
      .filter(isUnsavedTab)
      .filter(({ userKey }) => userKey === undefined || userKey === currentUserKey())
      .filter(({ page }) => !held.some(({ name }) => name === page))
    const tabIds: string[] = []
    for (const tabId of new Set(left.map(({ id }) => id)))
      tabIds.push(await restoreText(left.filter(({ id }) => id === tabId)))
    return { tabIds, folder: left.at(-1)?.folder ?? null }
  })

const allClosingTexts = () =>
  Object.keys(localStorage)
    .filter((key) => key.startsWith(CLOSING_TEXT_KEY))
    .map((key) => parseRecord(localStorage.getItem(key)))

const isUnsavedTab = (record: Record<string, unknown> | undefined): record is UnsavedTab =>
  typeof record?.id === 'string' && typeof record.name === 'string'

/** Restores the text of one tab. Its old records are deleted after the new tab has stored the text. */
async function restoreText(records: UnsavedTab[]): Promise<string> {
  const unsaved = records[0]!
  const texts = records.filter((record): record is TextRecord => 'text' in record)
  const kept = texts.toSorted((a, b) => b.count - a.count)[0]
  const last = records.find((record): record is EditsRecord => 'edits' in record)
  const id = await tabForText(unsaved)
  const fileVersion = fileVersionOf(id)
  const text = withLateEdits(
    kept,
    last?.edits,
    last?.edits.fileVersion === fileVersion ? textOf(id) : undefined,
  )
  if (text !== undefined && text !== textOf(id)) {
    replaceText(modelOf(id)!, text)
    if (unsaved.fileVersion && unsaved.fileVersion !== fileVersion) {
      setFileVersion(id, unsaved.fileVersion)
      changeTab(id, { isOutdated: fileVersion !== undefined })
    }
    await storeText(id)
  }
  await hostApi.database.delete(RECORDS, unsaved.id)
  localStorage.removeItem(CLOSING_TEXT_KEY + unsaved.id)
  return id
}

/**
 * Returns a tab for restored text: the file's own, if it is editable and has no other unsaved text. If the
 * file was deleted, saving creates it again.
 */
async function tabForText({ name, path }: UnsavedTab): Promise<string> {
  const open = path && (await tabFor(path, name).catch(() => undefined))
  if (open) {
    const { kind, readOnly, isModified } = tabById(open.id)!
    if (kind === 'text' && !readOnly && !isModified) return open.id
  }
  const id = openUntitledTab(name)
  changeTab(id, { language: languageForFileName(name), ...(!open && { path, isGone: path !== undefined }) })
  return id
}
