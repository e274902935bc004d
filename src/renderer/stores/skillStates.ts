import { useSyncExternalStore } from 'react'
import { isRecord, parseRecord } from '../../shared/record'
import { changeSetting, getSetting, subscribeSettings } from '../storage/settingsDb'

const SKILL_STATES = 'quorvel_skill_states'

interface SkillState {
  installed?: boolean
  enabled?: boolean
}

/** What the user has chosen for a skill counts before what it brings along. */
export function filterInstalledSkills<Skill extends { id: string; installed?: boolean }>(
  skills: readonly Skill[],
): Skill[] {
  const states = statesIn(getSetting(SKILL_STATES))
  return skills.filter(({ id, installed }) => (stateOf(states, id)?.installed ?? installed) === true)
}

/** The same, and again whenever the user's choice changes. */
export function useInstalledSkills<Skill extends { id: string; installed?: boolean }>(
  skills: readonly Skill[],
): Skill[] {
  useSyncExternalStore(subscribeSettings, () => getSetting(SKILL_STATES))
  return filterInstalledSkills(skills)
}

/** The agent is told, too. */
export function updateSkillEnabled(id: string, enabled: boolean): void {
  void changeSetting(SKILL_STATES, (stored) => {
    const states = statesIn(stored)
    return JSON.stringify({ ...states, [id]: { ...(stateOf(states, id) ?? { installed: true }), enabled } })
  })
  void window.hostApi?.skills.setEnabled(id.replace(/^skill:/, ''), enabled)
}

/** Hands over what was switched off before the main process kept that itself; it takes this once. */
export async function syncLegacyDisabledSkills(): Promise<void> {
  const states = statesIn(getSetting(SKILL_STATES))
  const disabled = Object.keys(states).filter((id) => stateOf(states, id)?.enabled === false)
  if (disabled.length > 0) await hostApi.skills.syncLegacyDisabled(disabled)
}

const statesIn = (text: string | null) => parseRecord(text) ?? {}

/** Nothing for what an outside hand has left there. */
function stateOf(states: Record<string, unknown>, id: string): SkillState | undefined {
  const state = Object.hasOwn(states, id) ? states[id] : undefined
  return isRecord(state) ? state : undefined
}
