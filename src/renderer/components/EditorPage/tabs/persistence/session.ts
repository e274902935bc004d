/*
 * Remembers the open tabs of each folder in a setting and brings them back when the folder is
 * opened again. `persistSession` listens to the folder and the tabs: tab changes are written after
 * a delay, and a folder change writes the old session, closes its tabs and then reopens those of
 * the new folder. While tabs are being reopened, nothing is written, so a half-restored list can't
 * replace the stored one. Tabs kept for their unsaved text stay assigned to the folder they came
 * from.
 */
import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { isRecord, listOf, parseRecord } from '../../../../../shared/record'
import { getSetting, hydrateSettings, setSetting } from '../../../../storage/settingsDb'
import { showToast } from '../../../controls/overlays/Toast'
import { folderPath, useFolder } from '../../folder/useFolder'
import { isAutoSaveOn } from '../autoSave'
import { loadFile } from '../loadFile'
import { newTab } from '../openFile'
import { cursors, type Place } from '../places'
import { saveSilently } from '../saveTab'
import { activeTab, removeTabs, tabAt, tabById, useTabs, type EditorTab } from '../useTabs'

const DELAY_MS = 600
const MAX_TABS = 12

/** The stored tabs of a folder, wherever their files lie. */
interface EditorSession {
  /** Null if the active tab is untitled. */
  activePath: string | null
  /**
   * Keyed by path, because a file gets a new tab id whenever it is opened.
   */
  cursors: Record<string, Place>
  tabs: { path: string; name: string }[]
}

/** Tabs that stay open because of unsaved text after their folder was closed, with that folder's path. */
const tabsOfOtherFolders = new Map<string, string>()

/** Restores a folder's tabs when it is opened, and stores them when it is closed. */
export function persistSession(restoredIds: Promise<string[]>): void {
  /** Prevents saving the session before its tabs have been restored. */
  let isReopening = false
  let timer: ReturnType<typeof setTimeout> | undefined
  // Settles when the previous folder's tabs are closed; the next folder's tabs wait for it.
  let leaving = Promise.resolve()

  // Used up by the first folder that gets past the wait, so later folders don't count the restored
  // tabs again.
  let unsaved = restoredIds
  const openFolderTabs = async (folder: Workspace | null) => {
    isReopening = folder !== null
    if (!folder) return
    // Taken before the first wait, so that a tab activated later can be recognized as the user's
    // choice.
    const earlier = useTabs.getState().tabs.map(({ id }) => id)
    const [ids] = await Promise.all([unsaved, hydrateSettings(), leaving])
    unsaved = Promise.resolve([])
    if (folderPath() === folder.path) await reopen(folder.path, ids, [...earlier, ...ids])
    // If the folder has changed meanwhile, the flag belongs to the newer call and must stay as it
    // is.
    if (folderPath() === folder.path) isReopening = false
  }
  // The default is evaluated when the timer fires. On a folder change the old path must be passed,
  // as `folderPath()` no longer returns it.
  const write = (folder = folderPath()) => {
    clearTimeout(timer)
    if (!folder || isReopening) return
    const text = JSON.stringify(sessionOf(folder))
    if (text !== getSetting(settingOf(folder))) setSetting(settingOf(folder), text)
  }

  useFolder.subscribe(({ folder }, { folder: before }) => {
    if (folder?.path === before?.path) return
    if (before) {
      // Has to run before the tabs are closed, or the stored list would lose them.
      write(before.path)
      leaving = closeFolderTabs(before.path)
    }
    void openFolderTabs(folder)
  })
  useTabs.subscribe(({ tabs, activeTabId }, before) => {
    if (tabs === before.tabs && activeTabId === before.activeTabId) return
    clearTimeout(timer)
    timer = setTimeout(write, DELAY_MS)
  })
  // The arrow function keeps the event from being passed as the folder.
  window.addEventListener('beforeunload', () => write()) // stores the latest cursor positions
  // A folder that is already open triggers no change event.
  void openFolderTabs(useFolder.getState().folder)
}

/** Closes a folder's tabs, except those with unsaved text. */
async function closeFolderTabs(folder: string): Promise<void> {
  // Collected before saving, so tabs opened during the wait aren't closed.
  const ids = useTabs.getState().tabs.flatMap(({ id, kind }) => (kind === 'extension' ? [] : id))
  if (isAutoSaveOn()) await saveSilently()
  // Checked after saving, so texts that couldn't be saved keep their tabs.
  const unsaved = ids.filter((id) => tabById(id)?.isModified)
  // The first folder wins: a tab left from A still belongs to A when B is closed later.
  for (const id of unsaved) if (!tabsOfOtherFolders.has(id)) tabsOfOtherFolders.set(id, folder)
  removeTabs(ids.filter((id) => !unsaved.includes(id)))
}

const settingOf = (folder: string) => `editor.session:${folder}`

function sessionOf(folder: string): EditorSession {
  // Tabs without an entry in the map count as the given folder's; untitled ones are left out.
  const isOwn = ({ id, path }: EditorTab) =>
    path !== undefined && (tabsOfOtherFolders.get(id) ?? folder) === folder
  const withPath = useTabs.getState().tabs.filter(isOwn) as (EditorTab & { path: string })[]
  const places = withPath.flatMap(({ id, path }) => {
    const place = cursors.get(id)
    return place ? [[path, place]] : []
  })
  const texts = withPath.filter(({ kind }) => kind === 'text')
  const active = texts.findIndex(({ id }) => id === activeTab()?.id)
  // With the active tab at index 14, this is 3 and tabs 3 to 14 are stored. If the active tab
  // isn't a text, the index is -1 and the first 12 are stored.
  const first = Math.max(0, active + 1 - MAX_TABS) // makes sure that the active tab is included
  return {
    activePath: activeTab()?.path ?? null,
    cursors: Object.fromEntries(places),
    tabs: texts.slice(first, first + MAX_TABS).map(({ path, name }) => ({ path, name })),
  }
}

/**
 * Checks the stored value field by field, so a missing or malformed one gives an empty session
 * instead of an error.
 */
function read(folder: string): EditorSession {
  const { activePath, cursors, tabs } = parseRecord(getSetting(settingOf(folder))) ?? {}
  const isTab = (tab: unknown): tab is EditorSession['tabs'][number] =>
    isRecord(tab) && typeof tab.path === 'string' && typeof tab.name === 'string'
  return {
    activePath: typeof activePath === 'string' ? activePath : null,
    cursors: isRecord(cursors) ? (cursors as EditorSession['cursors']) : {},
    tabs: listOf(tabs).filter(isTab),
  }
}

/**
 * Opens the tabs of the last session, except files that can't be read as text. If the user has activated
 * another tab meanwhile, that stays active.
 */
async function reopen(folder: string, restoredIds: string[], earlier: string[]): Promise<void> {
  const session = read(folder)
  const wanted = session.tabs.filter(({ path }) => !tabAt(path))
  const loading = wanted.map(async ({ path, name }) => ({ path, name, loaded: await loadFile(path, name) }))
  // One unreadable file doesn't stop the others; files loaded without text, such as images, are
  // dropped.
  const files = (await Promise.allSettled(loading)).flatMap((file) =>
    file.status === 'fulfilled' && file.value.loaded.text ? [file.value] : [],
  )
  // Checked before `newTab`, which creates text models that would otherwise belong to no listed
  // tab.
  if (folderPath() !== folder) return
  // The user may have opened some of these files while they were loading.
  const made = files
    .filter(({ path }) => !tabAt(path))
    .map(({ path, name, loaded }) => newTab(path, name, loaded))
  for (const { id, path } of made) {
    const cursor = session.cursors[path!]
    if (cursor) cursors.set(id, cursor)
  }
  const count = made.length + restoredIds.length
  if (count === 0) return
  // Tabs that aren't in the session go last and keep their order, because the sort is stable.
  const place = ({ path }: EditorTab) => {
    const at = session.tabs.findIndex((tab) => tab.path === path)
    return at < 0 ? session.tabs.length : at
  }
  useTabs.setState(({ tabs, activeTabId }) => {
    const all = [...tabs, ...made].toSorted((a, b) => place(a) - place(b))
    const isChosen = activeTabId !== null && !earlier.includes(activeTabId)
    // An untitled tab has no path and so matches an `activePath` of null. Without a match, the
    // first tab becomes active.
    const active = all.find(({ path = null }) => path === session.activePath) ?? all[0]!
    return { tabs: all, activeTabId: isChosen ? activeTabId : active.id }
  })
  showToast(`✅ 已恢复上次打开的 ${count} 个文件`)
}
