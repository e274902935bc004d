import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentEvent } from '../../../shared/agent/events'
import { setAllowed, setAutoUseSkills, setSkillEnabled } from '../../tools/skills/skillState'
import { answerDecision, runInTask } from '../task/runningTasks'
import { scriptedProvider } from '../testAgent'
import { chooseSkills } from './chooseSkills'

let project: string

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'skills-'))
})
afterEach(async () => {
  vi.restoreAllMocks()
  await setAutoUseSkills(true)
  for (const folder of [project, join(homedir(), '.rezazevar')]) rmSync(folder, { recursive: true })
})

function addSkill(place: string, slug: string, text = `# How to ${slug}`): void {
  const folder = join(place, '.rezazevar/skills', slug)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'SKILL.md'), text)
}

/** Answers the question that comes up, if one does. */
async function choose(answer: string, choice?: number, isUnattended = false) {
  const events: AgentEvent[] = []
  const llmProvider = scriptedProvider(answer)
  const guide = await runInTask({ taskId: 't', isUnattended }, (task) => {
    task.stream.onEvent((event) => {
      events.push(event)
      if (event.type === 'user_prompt') queueMicrotask(() => answerDecision('t', '', choice))
    })
    return chooseSkills({ task, goal: '合并两个 PDF', options: { workspacePath: project }, llmProvider })
  })
  const told = events.flatMap(({ type, data }) =>
    type === 'stream' ? (data.metadata.skills ?? []).map(({ slug }) => slug) : [],
  )
  const asked = events.filter(({ type }) => type === 'user_prompt').length
  return { guide, told, asked, requests: llmProvider.asked }
}

test('no model is asked where there is nothing to choose from, or nothing may be', async () => {
  addSkill(homedir(), 'pdf')
  await setSkillEnabled('pdf', false)
  expect((await choose('{"selected": ["pdf"]}')).requests).toEqual([])
  await setSkillEnabled('pdf', true)
  await setAutoUseSkills(false)
  expect((await choose('{"selected": ["pdf"]}')).requests).toEqual([])
})

test.each([
  ['```json\n{"selected": ["pdf"]}\n```', ['pdf']],
  ['These fit: {"selected": ["none", 3, "s6", "s1", "s2", "s3", "s4", "s5", "pdf"]} Good luck!', 5],
  ['{"selected": "pdf"}', []],
  ['I cannot say.', []],
])('of the answer %j only known skills count, and at most five', async (answer, expected) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  for (const slug of ['pdf', 's1', 's2', 's3', 's4', 's5', 's6']) addSkill(homedir(), slug)
  addSkill(project, 'unknown') // the model has to say whether it is worth a question
  const { told } = await choose(answer)
  expect(typeof expected === 'number' ? told.length : told).toEqual(expected)
})

test('the skills that may be used are listed without asking the model', async () => {
  addSkill(homedir(), 'pdf', '---\nname: PDF 处理\ndescription: 合并和拆分\n---\n# PDF')
  addSkill(homedir(), 'tea')
  const { guide, requests } = await choose('')
  expect(guide).toMatch(/skill-read[^]*\n- pdf：PDF 处理：合并和拆分\n- tea/)
  expect(requests).toEqual([])
})

test('a skill may be called by its name', async () => {
  addSkill(homedir(), 'pdf', '---\nname: PDF 处理\n---\n# PDF')
  addSkill(project, 'unknown')
  expect((await choose('{"selected": ["PDF 处理", "pdf"]}')).told).toEqual(['pdf'])
})

test('a long guide is cut where a paragraph ends, and says where the whole one is', async () => {
  addSkill(homedir(), 'pdf', `${'a'.repeat(300)}\n\n${'b'.repeat(4000)}`)
  addSkill(homedir(), 'doc', `${'c'.repeat(200)}\n\n${'d'.repeat(4000)}`)
  addSkill(homedir(), 'short', 'e'.repeat(3000))
  addSkill(project, 'unknown')
  const { guide } = await choose('{"selected": ["pdf", "doc", "short"]}')
  expect(guide).toContain('e'.repeat(3000))
  expect(guide).toContain(join(homedir(), '.rezazevar/skills/pdf/SKILL.md'))
  expect(guide).toMatch(/a{300}\n\n（摘要已截断/)
  expect(guide).toMatch(/c{200}\n\nd{298}\n\n（摘要已截断/)
})

test("a project's own skills are used once the user has allowed it, and they are asked once", async () => {
  const from = (place: string) => `---\ndescription: From the ${place}\n---\n# PDF`
  addSkill(homedir(), 'pdf', from('library'))
  addSkill(project, 'pdf', from('project'))
  const answer = '{"selected": ["pdf"]}'
  expect(await choose(answer, undefined, true)).toMatchObject({ guide: '', asked: 0 })
  expect(await choose(answer, 1)).toMatchObject({ guide: '', asked: 1 })
  const second = await choose(answer)
  expect(second.asked).toBe(0)
  expect(second.guide).toContain('From the library')
  await setAllowed(join(project, '.rezazevar/skills'), true)
  expect((await choose(answer)).guide).toContain('From the project')
})
