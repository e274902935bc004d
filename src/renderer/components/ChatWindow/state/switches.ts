import { useSyncExternalStore } from 'react'
import { create } from 'zustand'
import type { TaskRequest } from '../../../../shared/agent/taskRequest'
import { fetchAdministratorSettings } from '../../../services/fetchAdministratorSettings'
import { getSetting, hydrateSettings, setSetting, subscribeSettings } from '../../../storage/settingsDb'

/** The task settings in the menu 更多操作. Each is sent as the request field with the same name. */
export const taskSwitches = [
  { name: 'stepByStep', label: '逐步确认', detail: '智能体每调用一次工具，都先问你' },
] as const satisfies { name: keyof TaskRequest; label: string; detail: string }[]

type TaskSwitch = (typeof taskSwitches)[number]['name']

/** A setting for answers and tasks that applies until the user changes it. */
export type ChatSwitch = 'deepThink' | 'search' | TaskSwitch

/** Values for settings that the user has never changed; a missing one is off. */
const useDefaults = create<Partial<Record<ChatSwitch, boolean>>>()(() => ({}))

export function isSwitchedOn(name: ChatSwitch): boolean {
  const chosen = getSetting(name)
  return chosen === null ? (useDefaults.getState()[name] ?? false) : chosen === 'true'
}

export function useSwitch(name: ChatSwitch): [isOn: boolean, toggle: () => void] {
  useDefaults()
  const isOn = useSyncExternalStore(subscribeSettings, () => isSwitchedOn(name))
  return [isOn, () => setSetting(name, String(!isOn))]
}

/** Returns the request fields for `taskSwitches`. */
export const taskSwitchFields = () =>
  Object.fromEntries(taskSwitches.map(({ name }) => [name, isSwitchedOn(name)])) as Record<
    TaskSwitch,
    boolean
  >

/** Loads the default of the web search, which the cloud service's administrators can set. */
export async function loadSearchDefault(): Promise<void> {
  await hydrateSettings()
  if (getSetting('search') !== null) return
  const { search_enabled: value } = await fetchAdministratorSettings()
  if (value !== undefined) useDefaults.setState({ search: String(value) === 'true' })
}
