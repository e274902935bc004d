import { useMemo } from 'react'
import { create } from 'zustand'
import type { CustomRole } from '../../../../shared/agent/requests'
import {
  BUILTIN_TEAM_ROLES,
  FURTHER_TEAM_ROLES,
  type TeamRoleProfile,
} from '../../../../shared/agent/teamRoles'
import { isRecord, parseList } from '../../../../shared/record'
import { fetchAdministratorSettings } from '../../../services/fetchAdministratorSettings'

interface TeamRunSettings {
  /** Whether a running team can be made to wait. */
  allowPause: boolean
  /** Roles that the cloud service's administrators have added. */
  customRoles: readonly CustomRole[]
}

export const useTeamRunSettings = create<TeamRunSettings>()(() => ({ allowPause: true, customRoles: [] }))

export async function loadTeamRunSettings(): Promise<void> {
  const { team_allow_pause: allowPause, team_custom_roles_json: roles } = await fetchAdministratorSettings()
  useTeamRunSettings.setState({
    allowPause: String(allowPause) !== 'false',
    customRoles: parseList(String(roles)).filter(isCustomRole),
  })
}

/** A built-in role is never replaced. */
const isCustomRole = (role: unknown): role is CustomRole =>
  isRecord(role) &&
  [role.id, role.name, role.systemPrompt].every((text) => typeof text === 'string' && text.trim()) &&
  [...BUILTIN_TEAM_ROLES, ...FURTHER_TEAM_ROLES].every(({ id }) => id !== role.id)

/** All roles that a team can have. */
export function useTeamRoles(): TeamRoleProfile[] {
  const customRoles = useTeamRunSettings(({ customRoles }) => customRoles)
  return useMemo(() => [...BUILTIN_TEAM_ROLES, ...customRoles.map(profileOf)], [customRoles])
}

function profileOf(role: CustomRole): TeamRoleProfile {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  const { id, name, emoji, title, description, color } = role
  return {
    id,
    name,
    emoji: text(emoji),
    title: text(title),
    description: text(description),
    color: text(color),
  }
}
