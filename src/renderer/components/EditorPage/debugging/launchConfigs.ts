/*
 * Holds the launch configurations of the open folder and decides which one is selected. Changes of
 * the folder, of certain files or of the active file all lead to load, which reads the folder's
 * own configurations or has some generated, and then replaces the list. Adding a configuration and
 * creating the file go through write, which also opens the result in a tab.
 */
import { create } from 'zustand'
import type { LaunchConfig } from '../../../../shared/hostApi/debug'
import type { Unsubscribe } from '../../../../shared/result'
import { showToast } from '../../controls/overlays/Toast'
import { onFilesChanged } from '../folder/fileChanges'
import { pathFrom, pathIn } from '../../../fileTypes/paths'
import { folderPath, useFolder } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import { activeTab, useTabs } from '../tabs/useTabs'
import { useDebug } from './useDebug'

interface LaunchConfigs {
  configs: LaunchConfig[]
  selected: number
  /** The name of the configuration that the user has selected. */
  picked?: string
  /** Why the folder's launch.json can't be read. */
  error?: string
}

/** The configurations of the open folder's launch.json, or generated ones if it has none. */
export const useLaunchConfigs = create<LaunchConfigs>()(() => ({ configs: [], selected: 0 }))

/**
 * Undefined while the list is empty, because selected is 0 even then.
 */
export const selectedLaunchConfig = (): LaunchConfig | undefined => {
  const { configs, selected } = useLaunchConfigs.getState()
  return configs[selected]
}

/**
 * Stores the name beside the index, as load replaces the list and has to find the choice again by
 * name.
 */
export const pickLaunchConfig = (index: number): void =>
  useLaunchConfigs.setState(({ configs }) => ({ selected: index, picked: configs[index]?.name }))

export function watchLaunchConfigs(): Unsubscribe {
  const unsubscribes = [
    useFolder.subscribe(({ folder }, before) => {
      if (folder?.path === before.folder?.path) return
      // Empties the list at once, so that nothing of the former folder can be started while load
      // is waiting. Clearing picked keeps a configuration of the same name in the new folder from
      // passing for the user's choice.
      useLaunchConfigs.setState({ configs: [], selected: 0, picked: undefined })
      void load()
    }),
    onFilesChanged((paths) => {
      // A launch.json counts in any folder, but package.json only if it is the whole path:
      // "sub/package.json" doesn't cause a reload.
      if ([...paths].some((path) => /launch\.json$|^package\.json$/.test(path))) void load()
    }),
    // The active file may be a program that can be started. While debugging, the active file changes with
    // each step and is ignored.
    useTabs.subscribe((now, before) => {
      if (activePathOf(now) !== activePathOf(before) && useDebug.getState().state === 'idle') void load()
    }),
  ]
  void load()
  return () => unsubscribes.forEach((unsubscribe) => unsubscribe())
}

const activePathOf = ({ tabs, activeTabId }: ReturnType<typeof useTabs.getState>) =>
  tabs.find(({ id }) => id === activeTabId)?.path

export async function addConfig(): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  const own = await hostApi.debug.readLaunchConfig(folder)
  // Without a file, the generated configurations are written along with the new one; otherwise
  // they would vanish once the file has an entry of its own. With two of them, count is 3 and
  // index 2 is picked below.
  const offered = own ? [] : useLaunchConfigs.getState().configs
  const count = (own && 'configurations' in own ? own.configurations.length : offered.length) + 1
  const newConfig = { name: `新配置 ${count}`, type: 'shell', command: '' }
  if (!(await write(folder, [...offered, newConfig]))) return
  // Must finish first, because pickLaunchConfig takes the name from the reloaded list.
  await load()
  pickLaunchConfig(count - 1)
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
  // Calls can overlap while they wait. Only the latest may write to the store, so a slow answer
  // for an earlier folder or file is dropped.
  const requestId = ++newest
  const folder = folderPath()
  const own = folder ? await hostApi.debug.readLaunchConfig(folder) : null
  const error = own && 'error' in own ? own.error : undefined
  const file = (folder && pathFrom(folder, activeTab()?.path ?? '')) || undefined
  let configs = own && 'configurations' in own ? own.configurations : []
  if (folder && configs.length === 0) configs = await hostApi.debug.generateBuiltin(folder, file)
  if (requestId !== newest) return
  // Keep the user's selection, even if its index has changed;
  // else select the configuration for the active file.
  const { picked } = useLaunchConfigs.getState()
  const pickedAt = configs.findIndex(({ name }) => name === picked)
  const openAt = configs.findIndex(({ program }) => file !== undefined && program === file)
  // findIndex gives -1 for no match, so [-1, 2, 0] selects 2. The final 0 ensures that a result is
  // found, even for an empty list.
  const selected = [pickedAt, openAt, 0].find((index) => index >= 0)!
  useLaunchConfigs.setState({ configs, selected, error })
}
