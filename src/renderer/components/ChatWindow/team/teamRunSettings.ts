import { useMemo } from 'react'
import { create } from 'zustand'
import type { CustomRole } from '../../../../shared/agent/taskRequest'
import { BUILTIN_TEAM_ROLES, type TeamRoleProfile } from '../../../../shared/agent/teamRoles'
import { isRecord, parseList } from '../../../../shared/record'
import { fetchAdministratorSettings } from '../../../services/fetchAdministratorSettings'

interface TeamRunSettings {
  /** Whether running teams can be paused. */
  allowPause: boolean
  /** Roles that the cloud service's administrators have added. */
  customRoles: readonly CustomRole[]
}

export const useTeamRunSettings = create<TeamRunSettings>()(() => ({ allowPause: true, customRoles: [] }))

export async function loadTeamRunSettings(): Promise<void> {
  const { team_allow_pause: allowPause, team_custom_roles_json: roles } = await fetchAdministratorSettings()
  useTeamRunSettings.setState({
    allowPause: String(allowPause) !== 'false',
    customRoles: parseList(String(roles)).flatMap(asCustomRole),
  })
}

/** Validates a custom role. Returns an empty array if it is invalid or has the id of a built-in role. */
function asCustomRole(value: unknown): CustomRole[] {
  if (!isRecord(value)) return []
  const text = (field: keyof CustomRole) => (typeof value[field] === 'string' ? value[field] : '')
  const role = {
    id: text('id'),
    name: text('name'),
    systemPrompt: text('systemPrompt'),
    emoji: text('emoji'),
    title: text('title'),
    description: text('description'),
    color: text('color'),
    deliverablePrompt: text('deliverablePrompt'),
  }
  const isWhole = [role.id, role.name, role.systemPrompt].every((text) => text.trim() !== '')
  const isBuiltIn = BUILTIN_TEAM_ROLES.some(({ id }) => id === role.id)
  return isWhole && !isBuiltIn ? [role] : []
}

/** Returns all roles that a team can have. */
export function useTeamRoles(): TeamRoleProfile[] {
  const customRoles = useTeamRunSettings(({ customRoles }) => customRoles)
  return useMemo(() => [...BUILTIN_TEAM_ROLES, ...customRoles], [customRoles])
}
