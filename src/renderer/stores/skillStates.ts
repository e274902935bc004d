import { isRecord, parseRecord } from '../../shared/record'
import { getSetting } from '../storage/settingsDb'

/** Hands over what was switched off before the main process kept that itself; it takes this once. */
export async function syncLegacyDisabledSkills(): Promise<void> {
  const states = Object.entries(parseRecord(getSetting('quorvel_skill_states')) ?? {})
  const disabled = states.flatMap(([id, state]) => (isRecord(state) && state.enabled === false ? id : []))
  if (disabled.length > 0) await hostApi.skills.syncLegacyDisabled(disabled)
}
