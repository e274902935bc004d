/*
 * Keeps the list of launch configurations in step with the open folder, its files and the active
 * tab. Each of these triggers load, which reads the folder's own configurations or has some
 * generated, and then puts them into the store together with the selection. Loads may overlap, and
 * only the newest may write its result. Adding a configuration writes the file first and then
 * loads, so the store shows what was read back.
 */
import { create } from 'zustand'
import type { LaunchConfig } from '../../../../shared/hostApi/debug'
import type { Unsubscribe } from '../../../../shared/result'
import { showToast } from '../../controls/overlays/Toast'
import { onFilesChanged } from '../folder/changes'
import { pathFrom, pathIn } from '../folder/paths'
import { folderPath, useFolder } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import { activeTab, useTabs } from '../tabs/useTabs'

interface LaunchConfigs {
  configs: LaunchConfig[]
  selected: number
  /** Why the folder's own can't be read. */
  error?: string
}

/** What can be started in the open folder: what its launch.json says, else what the folder offers. */
export const useLaunchConfigs = create<LaunchConfigs>()(() => ({ configs: [], selected: 0 }))

export const selectedLaunchConfig = (): LaunchConfig | undefined => {
  const { configs, selected } = useLaunchConfigs.getState()
  return configs[selected]
}

/**
 * The caller has to run the returned function, which ends all three subscriptions.
 */
export function followLaunchConfigs(): Unsubscribe {
  const ends = [
    useFolder.subscribe(({ folder }, before) => {
      if (folder?.path === before.folder?.path) return
      // Emptied before loading, so the former folder's configurations can't be started meanwhile.
      useLaunchConfigs.setState({ configs: [], selected: 0 })
      void load()
    }),
    onFilesChanged((paths) => {
      // Matches ".vscode/launch.json" and "package.json", but not "sub/package.json".
      if ([...paths].some((path) => /launch\.json$|^package\.json$/.test(path))) void load()
    }),
    // A program that is open offers itself.
    useTabs.subscribe(({ activeTabId }, before) => {
      if (activeTabId !== before.activeTabId) void load()
    }),
  ]
  void load()
  return () => ends.forEach((end) => end())
}

export async function addConfig(): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  const own = await hostApi.debug.readLaunchConfig(folder)
  const offered = own ? [] : useLaunchConfigs.getState().configs
  // With no file and two offered configurations this is 3: the offered ones are written along with
  // the new one, which comes last at index 2.
  const count = (own && 'configurations' in own ? own.configurations.length : offered.length) + 1
  const fresh = { name: `新配置 ${count}`, type: 'shell', command: '' }
  if (!(await write(folder, [...offered, fresh]))) return
  await load()
  // Has to follow the load, which would otherwise keep the former choice by its name.
  useLaunchConfigs.setState({ selected: count - 1 })
}

export async function openLaunchFile(): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  const own = await hostApi.debug.readLaunchConfig(folder)
  if (own) await openPathInTab(pathIn(pathIn(folder, '.vscode'), 'launch.json'))
  else await write(folder, useLaunchConfigs.getState().configs)
}

async function write(folder: string, configs: LaunchConfig[]): Promise<boolean> {
  const added = await hostApi.debug.addLaunchConfigs(folder, configs)
  if (added.success) await openPathInTab(added.path)
  else showToast(`❌ ${added.error}`)
  return added.success
}

let newest = 0

async function load(): Promise<void> {
  // If a second load starts while the first waits, newest is 2 and the first, holding 1, gives up
  // below.
  const mine = ++newest
  const folder = folderPath()
  const own = folder ? await hostApi.debug.readLaunchConfig(folder) : null
  const error = own && 'error' in own ? own.error : undefined
  let configs = own && 'configurations' in own ? own.configurations : []
  if (folder && configs.length === 0)
    configs = await hostApi.debug.generateBuiltin(
      folder,
      pathFrom(folder, activeTab()?.path ?? '') ?? undefined,
    )
  if (mine !== newest) return
  // The one that was chosen stays so, wherever it stands now; of another file, what stands in its place.
  const { selected: before } = useLaunchConfigs.getState()
  const at = configs.findIndex(({ name }) => name === selectedLaunchConfig()?.name)
  // If the name is gone, index 3 in a list of two becomes 1; an empty list gives 0.
  const selected = at < 0 ? Math.max(0, Math.min(before, configs.length - 1)) : at
  useLaunchConfigs.setState({ configs, selected, error })
}
