/*
 * Checks that a lookup by id prefers the built-in role, yet finds a custom one under an id of its
 * own.
 */
import { expect, it } from 'vitest'
import { getTeamRoleById, TEAM_ROLES } from './teamRoles'

it('a role of the user never takes the place of a built-in one', () => {
  const own = { ...TEAM_ROLES[0]!, name: '我的' }
  expect(getTeamRoleById('requirement-analyst', [own])?.name).toBe('需求分析师')
  expect(getTeamRoleById('own', [{ ...own, id: 'own' }])?.name).toBe('我的')
})
