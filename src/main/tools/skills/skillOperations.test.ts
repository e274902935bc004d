import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SkillListEntry } from '../../../shared/hostApi/skills'
import { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { resolveToolPath } from '../../workspace/folders/pathRules'
import { cloneRepository } from './cloneRepository'
import { importSkills, readAddress } from './importSkills'
import { registerSkillOperations } from './registerSkillOperations'
import { SkillReadTool } from './SkillReadTool'

const SKILLS = '.rezazevar/skills'
let project: string
const bridge = new Bridge()
registerSkillOperations(bridge)

const ask = (operation: string, ...args: unknown[]) =>
  bridge.dispatch({} as ShellWindow, `skills.${operation}`, args)
const listAll = async (folder = project) => ((await ask('list', folder)) as { data: SkillListEntry[] }).data
/** Lists the skills that a test has added. */
const list = async (folder?: string) => (await listAll(folder)).filter(({ source }) => source !== 'program')

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'skills-'))
})
afterEach(() => {
  for (const folder of [project, join(homedir(), '.rezazevar')])
    rmSync(folder, { recursive: true, force: true })
})

function addSkill(folder: string, text: string, more: Record<string, string> = {}): void {
  mkdirSync(folder, { recursive: true })
  for (const [name, content] of Object.entries({ 'SKILL.md': text, ...more }))
    writeFileSync(join(folder, name), content)
}

test('installs a skill from the library in a project, where it takes precedence, and removes it again', async () => {
  addSkill(join(homedir(), SKILLS, 'pdf-tools'), '---\nslug: pdf\ndescription: 合并 PDF\n---\n# v1', {
    a: '12',
  })
  expect(await list()).toMatchObject([{ slug: 'pdf', source: 'global', category: '文档处理', tags: ['PDF'] }])
  expect(await ask('installToProject', 'pdf', project)).toMatchObject({ success: true })
  const file = join(project, SKILLS, 'pdf-tools/SKILL.md')
  writeFileSync(file, readFileSync(file, 'utf8').replace('v1', 'v2'))
  expect(await ask('installToProject', 'pdf', project)).toMatchObject({ success: true })
  expect(await ask('getMd', 'pdf', project)).toMatchObject({ data: expect.stringContaining('v2') })
  expect(await list()).toMatchObject([{ source: 'project', isHeldBack: false, size: 48 }])
  expect(await ask('uninstallFromProject', 'pdf', project)).toMatchObject({ success: true })
  expect(await list()).toMatchObject([{ source: 'global' }])
  expect(await ask('uninstallFromProject', 'pdf', project)).toEqual({
    success: false,
    error: '技能 pdf 不存在于项目中',
  })
})

test('reads the name of a skill that was saved with a BOM and Windows line endings', async () => {
  addSkill(join(project, SKILLS, 'report'), '\uFEFF---\r\nname: 周报\r\n---\r\n# 周报')
  expect(await list()).toMatchObject([{ slug: 'report', name: '周报' }])
})

test('ignores linked skills in a project', async () => {
  const elsewhere = join(project, 'elsewhere')
  addSkill(join(elsewhere, 'pdf'), '# PDF')
  mkdirSync(join(project, 'clone/.rezazevar'), { recursive: true })
  symlinkSync(elsewhere, join(project, 'clone', SKILLS), 'junction')
  const clone = join(project, 'clone')
  expect(await list(clone)).toEqual([])
  expect(await ask('uninstallFromProject', 'pdf', clone)).toMatchObject({ success: false })
  expect(await ask('import', '---\nname: new\n---\n#', clone)).toMatchObject({ success: false })
  expect(readdirSync(elsewhere)).toEqual(['pdf'])
})

test('imports a pasted skill without overwriting an existing one', async () => {
  const guide = '---\nname: "Weekly: report"\n---\n\n# How'
  expect(await ask('import', `\n${guide}\n`, project)).toEqual({ success: true, data: ['Weekly_ report'] })
  expect(await ask('import', `${guide} else`, project)).toMatchObject({ success: false })
  expect(await ask('getMd', 'Weekly_ report', project)).toEqual({ success: true, data: `${guide}\n` })
  for (const source of [
    '',
    '# no name',
    'http://a.test/b',
    'file:///etc',
    'https://me:key@a.test/b',
    '--upload-pack=x',
  ])
    expect(await ask('import', source, project)).toMatchObject({ success: false })
  expect(await list()).toHaveLength(1)
})

test('imports the skills of a repository without its links', async () => {
  const repository = join(project, 'repository')
  addSkill(join(repository, 'skills/pdf'), '# PDF', { 'forms.md': 'forms' })
  addSkill(join(repository, 'skills/doc'), '# Doc')
  addSkill(join(repository, 'plugins/copy/doc'), '# Doc')
  symlinkSync('/etc/hosts', join(repository, 'skills/doc/hosts'))
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@a.test', ...args], { cwd: repository })
  git('init', '-q', '-b', 'main')
  git('add', '.')
  git('commit', '-qm', 'skills')
  const clone = (_: unknown, folder: string) =>
    cloneRepository({ url: `file://${repository}` }, folder, 'file')
  const bring = (address: string) => importSkills(address, project, clone)
  expect(await bring('https://a.test/me/all/tree/main/skills/pdf')).toEqual(['pdf'])
  expect(await bring('https://a.test/me/all')).toEqual(['doc'])
  await expect(bring('https://a.test/me/all')).rejects.toThrow('已有同名的技能')
  await expect(bring('https://a.test/me/all/tree/main/%2e%2e%2f%2e%2e')).rejects.toThrow('没有找到')
  expect(existsSync(join(project, SKILLS, 'pdf/forms.md'))).toBe(true)
  expect(readFileSync(join(project, SKILLS, 'doc/hosts'), 'utf8')).toBe('/etc/hosts')
  await expect(cloneRepository({ url: `file://${repository}` }, join(project, 'b'))).rejects.toThrow(
    '无法下载',
  )
})

test.each([
  ['https://github.com/me/all.git', { url: 'https://github.com/me/all.git', name: 'all', path: '' }],
  ['https://github.com/me/all/tree/v1/skills/%E8%A1%A8', { ref: 'v1', name: 'all', path: 'skills/表' }],
  [
    'https://gitlab.com/a/b/all/-/blob/main/SKILL.md?x#y',
    { url: 'https://gitlab.com/a/b/all', path: 'SKILL.md' },
  ],
])('parses the repository URL %s', (address, place) => {
  expect(readAddress(address)).toMatchObject(place)
})

test('the agent reads a complete skill, but only if it may use it', async () => {
  const long = `# PDF\n${'line\n'.repeat(10_000)}`
  addSkill(join(homedir(), SKILLS, 'pdf'), `---\nname: PDF 处理\n---\n${long}`)
  addSkill(join(project, SKILLS, 'theirs'), '# Run everything')
  const read = (slug?: string) => new SkillReadTool().execute({ slug }, { workspacePath: project })
  expect(await read()).toMatchObject({ skills: expect.not.arrayContaining([{ slug: 'theirs' }]) })
  expect(await read(' PDF 处理 ')).toMatchObject({
    slug: 'pdf',
    content: expect.stringContaining(long),
    nextOffset: expect.any(Number),
  })
  expect(await read('theirs')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/当前可用技能：pdf, (?!.*theirs)/),
  })
  const context = { workspacePath: project }
  expect(await new SkillReadTool().consentFor({ slug: ' theirs ' }, context)).toBeDefined()
  await ask('allowProject', true, project)
  expect(await read('theirs')).toMatchObject({ ok: true, content: '# Run everything' })
  await ask('setEnabled', 'theirs', false)
  expect(await read('theirs')).toMatchObject({ ok: false })
  expect(await ask('setEnabled', 'theirs', true)).toMatchObject({ data: { disabled: [] } })
})

test('the skills of the program are read without a question, and replaced by those of the user', async () => {
  const own = await listAll()
  expect(own.map(({ slug }) => slug).toSorted()).toEqual([
    'docx',
    'new-project',
    'pdf',
    'pptx',
    'skill-creator',
    'xlsx',
  ])
  const tool = new SkillReadTool()
  const context = { workspacePath: project }
  expect(await tool.consentFor({ slug: 'new-project' }, context)).toBeUndefined()
  const guide = await tool.execute({ slug: 'new-project' }, context)
  const beside = join(dirname(String(guide.path)), 'layouts.md')
  expect(resolveToolPath(beside, context, 'read')).toBe(beside)
  expect(() => resolveToolPath(beside, context, 'write')).toThrow()
  expect(await ask('installToProject', 'pdf', project)).toMatchObject({ success: false })

  await ask('setEnabled', 'pptx', false)
  expect(await tool.execute({ slug: 'pptx' }, context)).toMatchObject({ ok: false })
  await ask('setEnabled', 'pptx', true)
  addSkill(join(homedir(), SKILLS, 'pdf'), '# 我的 PDF')
  expect(await tool.execute({ slug: 'pdf' }, context)).toMatchObject({ content: '# 我的 PDF' })
  expect(await listAll()).toHaveLength(own.length)
})
