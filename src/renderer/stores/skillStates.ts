import { isRecord, parseRecord } from '../../shared/record'
import { getSetting } from '../storage/settingsDb'

/** Sends the skills that were disabled in an earlier version to the main process, which stores them now. */
export async function syncLegacyDisabledSkills(): Promise<void> {
  const states = Object.entries(parseRecord(getSetting('quorvel_skill_states')) ?? {})
  const disabled = states.flatMap(([id, state]) => (isRecord(state) && state.enabled === false ? id : []))
  if (disabled.length > 0) await hostApi.skills.syncLegacyDisabled(disabled)
}
