import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SkillReadTool } from '../../tools/skills/SkillReadTool'
import { setAutoUseSkills, setSkillEnabled } from '../../tools/skills/skillState'
import { listSkills } from './listSkills'

let project: string

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'skills-'))
})
afterEach(async () => {
  await setAutoUseSkills(true)
  for (const folder of [project, join(homedir(), '.rezazevar')]) rmSync(folder, { recursive: true })
})

function addSkill(place: string, slug: string, text = `# How to ${slug}`): void {
  const folder = join(place, '.rezazevar/skills', slug)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'SKILL.md'), text)
}

test('lists the enabled skills', async () => {
  addSkill(homedir(), 'pdf', '---\nname: PDF 处理\ndescription: 合并和拆分\n---\n# PDF')
  addSkill(homedir(), 'tea')
  expect(await listSkills(project)).toMatch(/skill-read[^]*\n- pdf：PDF 处理：合并和拆分\n- tea/)
  const guide = `=== ${join(homedir(), '.rezazevar/skills/pdf/SKILL.md')} ===\n# PDF`
  expect(await listSkills(project, { conversationContext: guide })).not.toContain('pdf')
  await setSkillEnabled('pdf', false)
  expect(await listSkills(project)).not.toContain('pdf')
  await setSkillEnabled('pdf', true)
  await setAutoUseSkills(false)
  expect(await listSkills(project)).toBe('')
})

test("a project's own skills are used only after the user's consent, which is asked once per project", async () => {
  const tool = new SkillReadTool()
  const context = { workspacePath: project }
  const from = (place: string) => `---\ndescription: From the ${place}\n---\n# PDF`
  addSkill(homedir(), 'pdf', from('library'))
  for (const slug of ['pdf', 'release', 'report']) addSkill(project, slug, from('project'))
  const list = await listSkills(project)
  expect(list).toContain('- pdf：From the library')
  expect(list).toContain('- release（项目自带')
  expect(list).not.toContain('From the project')
  expect(await tool.consentFor({ slug: 'pdf' }, context)).toBeUndefined()
  const question = await tool.consentFor({ slug: 'release' }, context)
  expect(JSON.stringify(question)).not.toContain('From the project')
  // Without the user's consent, the skill isn't read and the consent isn't stored.
  expect(await tool.execute({ slug: 'release' }, context)).toMatchObject({ ok: false })
  expect(await tool.consentFor({ slug: 'release' }, context)).toBeDefined()

  const permissions = { reads: [], changes: [], hosts: [], ...question?.permits }
  expect(await tool.execute({ slug: 'release' }, { ...context, permissions })).toMatchObject({ ok: true })
  expect(await tool.consentFor({ slug: 'report' }, context)).toBeUndefined()
  expect(await listSkills(project)).toContain('- pdf：From the project')
})
