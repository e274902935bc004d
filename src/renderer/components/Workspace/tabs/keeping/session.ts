import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { isRecord, listOf, parseRecord } from '../../../../../shared/record'
import { getSetting, hydrateSettings, setSetting } from '../../../../storage/settingsDb'
import { showToast } from '../../../controls/overlays/Toast'
import { folderPath, useFolder } from '../../folder/useFolder'
import { loadFile } from '../loadFile'
import { newTab } from '../openFile'
import { cursors, type Place } from '../places'
import { activeTab, tabAt, useTabs, type EditorTab } from '../useTabs'

const DELAY_MS = 600
const MOST_TABS = 12

/** What is open while a folder is, wherever the files lie. */
interface EditorSession {
  /** Null for a text without a file. */
  activePath: string | null
  cursors: Record<string, Place>
  tabs: { path: string; name: string }[]
}

/** What was open in the folder before it was left, as long as it isn't shown again. */
interface Former {
  folder: string
  session: Promise<EditorSession>
  /** Files that were open since then: a closed one doesn't come back. */
  openSince: Set<string>
}

/** Opens a folder's files again with it: at once, or when the last tab closes that was open before. */
export function keepSession(broughtBack: Promise<string[]>): void {
  let former: Former | undefined
  let isReopening = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const enter = (folder: Workspace | null) => {
    former = undefined
    isReopening = folder !== null // until then nothing is written over what is stored
    if (!folder) return
    const others = useTabs
      .getState()
      .tabs.filter(({ kind }) => kind !== 'extension')
      .map(({ id }) => id)
    const session = hydrateSettings().then(() => read(folder.path))
    former = { folder: folder.path, session, openSince: new Set() }
    void Promise.all([broughtBack, session]).then(([ids]) => {
      if (former?.session !== session) return
      if (others.every((id) => ids.includes(id))) void reopenFormer()
      else isReopening = false
    })
  }
  const reopenFormer = async () => {
    if (!former) return
    const wanted = former
    former = undefined
    isReopening = true
    await reopen(wanted, await broughtBack)
    isReopening = false
  }
  const write = () => {
    clearTimeout(timer)
    const folder = folderPath()
    if (!folder || isReopening) return
    const text = JSON.stringify(present())
    if (text !== getSetting(settingOf(folder))) setSetting(settingOf(folder), text)
  }

  useFolder.subscribe(({ folder }, { folder: before }) => {
    if (folder?.path !== before?.path) enter(folder)
  })
  useTabs.subscribe(({ tabs, activeTabId }, before) => {
    if (tabs === before.tabs && activeTabId === before.activeTabId) return
    for (const { path } of before.tabs) if (path) former?.openSince.add(path)
    if (tabs.length === 0) void reopenFormer()
    clearTimeout(timer)
    timer = setTimeout(write, DELAY_MS)
  })
  window.addEventListener('beforeunload', write) // with the last places of the cursors
  enter(useFolder.getState().folder)
}

const settingOf = (folder: string) => `editor.session:${folder}`

function present(): EditorSession {
  const withPath = useTabs.getState().tabs.filter((tab) => tab.path) as (EditorTab & { path: string })[]
  const places = withPath.flatMap(({ id, path }) => {
    const place = cursors.get(id)
    return place ? [[path, place]] : []
  })
  const texts = withPath.filter(({ kind }) => kind === 'text')
  const active = texts.findIndex(({ id }) => id === activeTab()?.id)
  const first = Math.max(0, active + 1 - MOST_TABS) // the one in front comes back in any case
  return {
    activePath: activeTab()?.path ?? null,
    cursors: Object.fromEntries(places),
    tabs: texts.slice(first, first + MOST_TABS).map(({ path, name }) => ({ path, name })),
  }
}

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

/** What can't be read or is no text any more is left out. What the user has opened meanwhile stays in front. */
async function reopen({ folder, openSince, ...former }: Former, broughtBack: string[]): Promise<void> {
  const session = await former.session
  const wanted = session.tabs.filter(({ path }) => !openSince.has(path))
  const loading = wanted.map(async ({ path, name }) => ({ path, name, loaded: await loadFile(path, name) }))
  const files = (await Promise.allSettled(loading)).flatMap((file) =>
    file.status === 'fulfilled' && file.value.loaded.text ? [file.value] : [],
  )
  if (folderPath() !== folder) return
  const made = files
    .filter(({ path }) => !tabAt(path))
    .map(({ path, name, loaded }) => newTab(path, name, loaded))
  for (const { id, path } of made) {
    const cursor = session.cursors[path!]
    if (cursor) cursors.set(id, cursor)
  }
  const count = made.length + broughtBack.length
  if (count === 0) return
  const place = ({ path }: EditorTab) => {
    const at = session.tabs.findIndex((tab) => tab.path === path)
    return at < 0 ? session.tabs.length : at
  }
  useTabs.setState(({ tabs, activeTabId }) => {
    const all = [...tabs, ...made].toSorted((a, b) => place(a) - place(b))
    const isChosen = activeTabId !== null && activeTabId !== broughtBack.at(-1)
    const active = all.find(({ path = null }) => path === session.activePath) ?? all[0]!
    return { tabs: all, activeTabId: isChosen ? activeTabId : active.id }
  })
  showToast(`✅ 已恢复上次打开的 ${count} 个文件`)
}
