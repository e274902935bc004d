import { useSyncExternalStore } from 'react'
import { create } from 'zustand'
import type { TaskRequest } from '../../../../shared/agent/taskRequest'
import { fetchAdministratorSettings } from '../../../services/fetchAdministratorSettings'
import { getSetting, hydrateSettings, setSetting, subscribeSettings } from '../../../storage/settingsDb'

/** The settings of tasks that the menu 更多操作 offers. Each is sent as the field of the request with its name. */
export const taskSwitches = [
  { name: 'stepByStep', label: '逐步确认', detail: '智能体每调用一次工具，都先问你' },
] as const satisfies { name: keyof TaskRequest; label: string; detail: string }[]

type TaskSwitch = (typeof taskSwitches)[number]['name']

/** How questions are answered and tasks carried out, until it is switched again. */
export type ChatSwitch = 'deepThink' | 'search' | TaskSwitch

/** What applies while the user has never switched it; off when missing. */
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

/** The fields of a task's request that `taskSwitches` names. */
export const switchedForTask = () =>
  Object.fromEntries(taskSwitches.map(({ name }) => [name, isSwitchedOn(name)])) as Record<
    TaskSwitch,
    boolean
  >

/** The cloud service's administrators begin with the search as they have set it there. */
export async function loadSearchDefault(): Promise<void> {
  await hydrateSettings()
  if (getSetting('search') !== null) return
  const { search_enabled: value } = await fetchAdministratorSettings()
  if (value !== undefined) useDefaults.setState({ search: String(value) === 'true' })
}
