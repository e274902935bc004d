import { useSyncExternalStore } from 'react'
import { create } from 'zustand'
import { fetchAdministratorSettings } from '../../../services/fetchAdministratorSettings'
import { getSetting, hydrateSettings, setSetting, subscribeSettings } from '../../../storage/settingsDb'

/** How questions are answered and tasks carried out, until it is switched again. */
export type ChatSwitch = 'deepThink' | 'search' | 'stepByStep'

/** What holds while the user has never switched it. */
const useDefaults = create<Record<ChatSwitch, boolean>>()(() => ({
  deepThink: false,
  search: false,
  stepByStep: false,
}))

export function isSwitchedOn(name: ChatSwitch): boolean {
  const chosen = getSetting(name)
  return chosen === null ? useDefaults.getState()[name] : chosen === 'true'
}

export function useSwitch(name: ChatSwitch): [isOn: boolean, toggle: () => void] {
  useDefaults()
  const isOn = useSyncExternalStore(subscribeSettings, () => isSwitchedOn(name))
  return [isOn, () => setSetting(name, String(!isOn))]
}

/** The cloud service's administrators begin with the search as they have set it there. */
export async function loadSearchDefault(): Promise<void> {
  await hydrateSettings()
  if (getSetting('search') !== null) return
  const { search_enabled: value } = await fetchAdministratorSettings()
  if (value !== undefined) useDefaults.setState({ search: String(value) === 'true' })
}
