import { expect, it } from 'vitest'
import { getTeamRoleById, TEAM_ROLES } from './teamRoles'

it('ten roles, each told what it is and what it hands in', () => {
  expect(new Set(TEAM_ROLES.map(({ id }) => id)).size).toBe(10)
  for (const { name, systemPrompt, deliverablePrompt } of TEAM_ROLES) {
    expect(systemPrompt).toMatch(new RegExp(`^你是团队中的「${name}」。[^]*\n4. `))
    expect(deliverablePrompt).toMatch(/^请按以下模板输出本角色的正式交付物《.+》：\n## .+\n### 1\. /)
  }
})

it('a role of the user never takes the place of a built-in one', () => {
  const own = { ...TEAM_ROLES[0]!, name: '我的' }
  expect(getTeamRoleById('requirement-analyst', [own])?.name).toBe('需求分析师')
  expect(getTeamRoleById('own', [{ ...own, id: 'own' }])?.name).toBe('我的')
})
