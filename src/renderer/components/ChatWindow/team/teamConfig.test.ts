import { afterEach, beforeEach, expect, it, vi } from 'vitest'

const folder = '/shop'
const file = `${folder}/.rezazevar/team-config.json`
let files: Map<string, string>
let writes: string[]

beforeEach(() => {
  vi.resetModules()
  vi.useFakeTimers()
  files = new Map()
  writes = []
  vi.stubGlobal('hostApi', {
    workspace: {
      readFile: async (path: string) =>
        files.has(path) ? { content: files.get(path) } : { error: '没有这个文件' },
      createDir: async () => ({ success: true }),
      writeFile: async (path: string, text: string) => {
        await new Promise((written) => setTimeout(written, 1000))
        files.set(path, text)
        writes.push(text)
        return { success: true }
      },
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const team = (name: string, roleIds = ['ui-designer']) => ({ id: 'own', name, roleIds })
const store = (config: object) => files.set(file, JSON.stringify(config))

it('what is typed in quick succession is written one after another, and ends with the newest', async () => {
  const { changeTeamConfig, loadTeamConfig } = await import('./teamConfig')
  for (const name of ['前', '前端', '前端组']) {
    changeTeamConfig(folder, { teams: [team(name)] })
    await vi.advanceTimersByTimeAsync(50)
  }
  await vi.advanceTimersByTimeAsync(600)
  changeTeamConfig(folder, { enabled: true }) // while the first is being written
  expect((await loadTeamConfig(folder)).enabled).toBe(true)
  await vi.runAllTimersAsync()
  expect(writes).toHaveLength(2)
  expect(JSON.parse(writes[1]!)).toEqual({ teams: [team('前端组')], activeTeamId: null, enabled: true })
})

it.each([
  ['nothing while teams are off', { teams: [team('a')], activeTeamId: 'own' }, undefined],
  [
    'the active team',
    { teams: [team('a', []), { ...team('b'), id: 'b' }], activeTeamId: 'b' },
    ['ui-designer'],
  ],
  ['else the first', { teams: [team('a')], activeTeamId: 'gone' }, ['ui-designer']],
])('goals in a folder go to %s', async (_, config, roleIds) => {
  store({ ...config, enabled: roleIds !== undefined })
  const { teamOfFolder } = await import('./teamConfig')
  expect((await teamOfFolder(folder))?.roleIds).toEqual(roleIds)
})

it('where the team has no roles, the usual one works, and the user’s teams stay', async () => {
  store({ teams: [team('a', [])], activeTeamId: 'own', enabled: true })
  const { teamOfFolder } = await import('./teamConfig')
  expect((await teamOfFolder(folder))?.roleIds).toHaveLength(4)
  await vi.runAllTimersAsync()
  expect(JSON.parse(files.get(file)!)).toMatchObject({
    teams: [{ id: 'own' }, { id: 'fullstack-dev' }],
    activeTeamId: 'fullstack-dev',
  })
})

it('a template is offered as the folder has changed it; a team without roles is not', async () => {
  const { offeredTeams } = await import('./teamConfig')
  const changed = { id: 'all-round', name: '我们', roleIds: ['ui-designer'] }
  const offered = offeredTeams([team('空', []), changed, { ...team('自己'), id: 'mine' }])
  expect(offered.map(({ name }) => name)).toEqual([
    ...['全栈开发', '产品设计', '我们', '前端专项', '后端运维', '调研写作'],
    '自己',
  ])
})
