/*
 * Checks how skills, which are folders with a SKILL.md guide, reach the model and how the user
 * controls them. The tests share one program and one project folder, and each continues in the
 * state that the previous one left. A scripted model plays fixed turns, and the requests it
 * received show what the agent had been told at each point. The last test imports and removes a
 * skill through the interface and checks the file on disk.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ModelRequest, Turn } from './modelService'
import { ended, folder, models, newChat, page, press, program, say, shown, startChat } from './startChat'

startChat()

/**
 * The place decides whose skill it is: the home folder for the user's own, the project folder for
 * one that comes with the project.
 */
function addSkill(place: string, slug: string, files: Record<string, string>): void {
  const skill = join(place, '.rezazevar/skills', slug)
  mkdirSync(skill, { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(skill, name), text)
}

/**
 * Messages are searched as JSON, where line breaks and quotes are escaped, so search only for text
 * that contains neither.
 */
const textOf = ({ body }: ModelRequest) => JSON.stringify(body.messages)
const done: Turn = { text: '报告写好了。', calls: [{ name: 'task_complete', args: {} }] }

test('a skill that matches the goal guides the task, and its files can be read', async () => {
  const rules = Array.from({ length: 3000 }, (_, line) => `第 ${line} 条规则`).join('\n')
  addSkill(program.home, 'weekly-report', {
    'SKILL.md': `---\nname: weekly-report\ndescription: Use when asked for a weekly report.\nallowed-tools: Read\n---\n\n# 周报\n先读 format.md。\n${rules}`,
    'format.md': '标题用黑体',
  })
  const library = join(program.home, '.rezazevar/skills/weekly-report')
  await newChat({ path: folder, name: 'shop' })
  models.play([
    { calls: [{ name: 'skill-read', args: { slug: 'weekly-report' } }] },
    { calls: [{ name: 'file-read', args: { path: join(library, 'SKILL.md'), offset: 2990, limit: 150 } }] },
    { calls: [{ name: 'shell-exec', args: { command: `cat ${join(library, 'format.md')}` } }] },
    { calls: [{ name: 'file-write', args: { path: 'report.md', content: '# 周报\n' } }] },
    done,
  ])
  await say('写一份本周的周报')
  await shown('报告写好了。')
  await ended()
  const rounds = models.asked.map(textOf)
  // Listed in the order in which the model gets to know them. A request contains the results of
  // all earlier calls, so each of the first four knows one text more: the description at once,
  // rule 1000 after the skill read, rule 2990 after the file read, and the second file after the
  // shell command.
  const texts = ['Use when asked for a weekly report', '第 1000 条', '第 2990 条', '标题用黑体']
  expect(rounds.slice(0, 4).map((round) => texts.filter((text) => round.includes(text)))).toEqual([
    texts.slice(0, 1),
    texts.slice(0, 2),
    texts.slice(0, 3),
    texts,
  ])
  expect(readFileSync(join(folder, 'report.md'), 'utf8')).toBe('# 周报\n')
})

test('a project’s own skills are used only with the user’s permission, which is requested once', async () => {
  addSkill(folder, 'house-style', { 'SKILL.md': '---\nname: 本店风格\n---\n一律用繁体字' })
  await newChat({ path: folder, name: 'shop' })
  const read: Turn = { calls: [{ name: 'skill-read', args: { slug: 'house-style' } }] }
  // The skill is read twice but permission is given once. If the second read asked again, the
  // final text would not appear and the test would time out.
  models.play([read, read, done])
  await say('再写一份报告')
  await shown('「本店风格」是这个项目自带的技能')
  // While the question is open, the content of the skill must not have reached the model.
  expect(models.asked.some((asked) => textOf(asked).includes('一律用繁体字'))).toBe(false)
  await press('允许执行')
  await shown('报告写好了。')
  await ended()
  expect(textOf(models.asked[1]!)).toContain('一律用繁体字')

  await page.locator('.sidebar ::-p-text(技能)').click()
  // The selector requires the switch to be on, so the click can only turn it off.
  await page.locator('.skills [aria-label="允许使用项目自带的技能"][aria-checked="true"]').click()
  await page.waitForSelector('.skills-cards [data-off] ::-p-text(本店风格)')
  await page.locator('.sidebar ::-p-text(新增任务)').click()
  await newChat({ path: folder, name: 'shop' })
  models.play([done])
  await say('最后一份报告')
  await shown('报告写好了。')
  await ended()
  // Once project skills are turned off, not even the name of the skill's folder may be mentioned
  // to the model.
  expect(models.asked.filter((asked) => textOf(asked).includes('house-style'))).toEqual([])
})

test('a pasted skill guide is imported, and removed only after confirmation', async () => {
  await page.locator('.sidebar ::-p-text(技能)').click()
  await page.locator('.skills ::-p-text(导入 Skill)').click()
  await page.locator('dialog textarea').fill('---\nname: tea\n---\n\n# 水要开')
  await page.locator('dialog [data-kind="primary"]').click()
  await page.locator('.skills-cards button::-p-text(tea)').click()
  await page.waitForSelector('.skill-dialog pre::-p-text(水要开)')
  const guide = join(folder, '.rezazevar/skills/tea/SKILL.md')
  expect(readFileSync(guide, 'utf8')).toContain('---\n\n# 水要开')
  await page.locator('.skill-dialog ::-p-text(卸载)').click()
  // The first click only opens the question. The file has to stay until the dangerous button in
  // the dialog is pressed.
  expect(existsSync(guide)).toBe(true)
  await page.locator('dialog [data-danger]').click()
  await page.waitForSelector('.skills-cards button::-p-text(tea)', { hidden: true })
  expect(existsSync(guide)).toBe(false)
})
