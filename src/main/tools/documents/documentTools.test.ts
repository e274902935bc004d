/*
 * Runs the document tools through a registry, as a caller would, and checks the files that they
 * leave in a temporary folder. The tests share that folder and one registry, so a file written by
 * one test is there for the next, and titles must differ where an unused name is expected. The
 * tests for earlier turns use a registry of their own, which gives each task its own folder.
 */
import { mkdir, mkdtemp, readFile, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { getToolExamples } from '../registry/toolExamples'
import { ToolRegistry } from '../registry/ToolRegistry'
import type { ToolResultRecord } from '../registry/types'
import { getBackupService, initFileBackupService } from '../../workspace/history/FileBackupService'
import { documentName } from './DocumentTool'
import { readDocumentOrCopy } from './readDocumentOrCopy'
import { registerDocumentTools } from './registerDocumentTools'
import { openPackage } from './testPackage'
import { writeWordFile } from './word/writeWordFile'

let folder: string
const registry = new ToolRegistry()

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'documents-'))
  // Every call on the shared registry gets this same object, so all its files land directly in the
  // folder.
  const place = { dir: folder, fallback: true, fallbackUsed: true, reason: '已回退' }
  registerDocumentTools(registry, async () => place)
})
afterAll(() => rm(folder, { recursive: true }))

it.each([
  ['docx-generate', '项目周报.docx'],
  ['pptx-generate', '季度汇报.pptx'],
  ['xlsx-generate', '报价单.xlsx'],
])('%s accepts its own example', async (tool, filename) => {
  // The example that is registered with the tool is run as it is, so an example that no longer
  // fits the tool's arguments fails here.
  const [example] = getToolExamples(tool) as Record<string, unknown>[]
  const progress: string[] = []
  const result = (await registry.executeTool(tool, example!, {
    onProgress: (text) => progress.push(text),
  })) as ToolResultRecord & { mdPath?: string }
  const path = join(folder, filename)
  const bytes = await readFile(path)
  expect(result).toMatchObject({ success: true, path, filename, size: bytes.length })
  expect(result.message).toContain(`已生成: ${path}\n\n`)
  // Not every tool writes a Markdown copy, so the copy is compared only if the result names one.
  if (result.mdPath) expect(await readFile(result.mdPath, 'utf8')).toBe(result.content)
  expect(progress.length).toBeGreaterThan(2)
  await openPackage(bytes)
})

it.each([
  [
    'docx-generate',
    'sections',
    { type: 'table', headers: ['a'], data: [['1']] },
    'sections[0]（table）的 data',
  ],
  ['pptx-generate', 'slides', { title: '一', bullets: ['甲'] }, '第 1 张（title 布局）未显示 bullets'],
  ['xlsx-generate', 'sheets', { name: '表', data: [[1]] }, '工作表「表」未写入 data'],
])('%s reports content in fields that it doesn’t support', async (tool, list, item, note) => {
  // The call itself succeeds; the content that was left out is reported in the message, where the
  // caller can see it.
  const result = await registry.executeTool(tool, { title: '名称', [list]: [item] })
  expect((result as ToolResultRecord).message).toContain(note)
})

it('writes no file if the content is refused or the task is stopped', async () => {
  const before = await readdir(folder)
  const call = { title: '空', sections: [{ type: 'paragraph' }] }
  // A paragraph without text counts as no content, just like an empty list of sections.
  for (const sections of [call.sections, []])
    await expect(registry.executeTool('docx-generate', { ...call, sections })).rejects.toThrow('没有任何内容')
  // The signal is aborted before the call starts, so the tool has to notice a stop that it never
  // sees as an event.
  const signal = AbortSignal.abort(new Error('已停止'))
  const deck = { title: '停', slides: [{ title: '一' }] }
  await expect(registry.executeTool('pptx-generate', deck, { signal })).rejects.toThrow('已停止')
  // The listing is compared as a whole, so a partly written file or a stray Markdown copy would
  // also fail the test.
  expect(await readdir(folder)).toEqual(before)
})

it('gives each document a unique name, and replaces a file only if asked, which can be undone', async () => {
  initFileBackupService()
  const write = (text: string, more = {}) => {
    const call = { title: '张三的合同', sections: [{ type: 'paragraph', text }], ...more }
    return registry.executeTool('docx-generate', call) as Promise<ToolResultRecord>
  }
  // Both calls run at once and want the same name, so this fails if a name is chosen without being
  // reserved. Which call gets the plain name isn't fixed, hence the sorting.
  const [first, second] = await Promise.all([write('甲'), write('乙')])
  expect([first.filename, second.filename].toSorted()).toEqual(['张三的合同 (2).docx', '张三的合同.docx'])
  const note = [first, second].find(({ filename }) => filename === '张三的合同 (2).docx')!.message
  expect(note).toMatch(/^⚠️.*没有覆盖它，本文件存为「张三的合同 \(2\)」/s)

  const path = join(folder, '张三的合同.docx')
  const before = await readFile(path)
  const replaced = await write('丙', { replace: true })
  expect(replaced).toMatchObject({ path, message: expect.stringContaining('已替换原来的') })
  expect(await readFile(path)).not.toEqual(before)
  // The backup id in the result of the replacing call leads back to the bytes from before it.
  await getBackupService().undoLatest(path, replaced._backupId as string)
  expect(await readFile(path)).toEqual(before)
  // The Markdown copy has a history of its own: its diff still holds the new text after the Word
  // file was restored.
  const notes = await getBackupService().getDiff(join(folder, '张三的合同.md'))
  expect(notes?.modified).toContain('丙')

  // The name is taken by a link to another document. Replacing it must fail and leave the target's
  // bytes alone.
  await symlink(path, join(folder, '公告.docx'))
  await expect(write('丁', { title: '公告', replace: true })).rejects.toThrow('链接')
  expect(await readFile(path)).toEqual(before)
})

it('reads the Markdown copy of a Word file only where the program has created it', async () => {
  // In both folders the Word file says 正文 and the Markdown file beside it says 副本, so the text
  // that comes back shows which one was read.
  for (const [place, text] of [
    ['mine', '正文'],
    ['.quorvel-output', '副本'],
  ] as const) {
    const path = join(folder, place, '合同.docx')
    await mkdir(join(folder, place))
    await writeWordFile({ title: '合同', markdown: '正文', path })
    await writeFile(join(folder, place, '合同.md'), '副本')
    expect(await readDocumentOrCopy(path)).toContain(text)
    expect(await readDocumentOrCopy(join(folder, place, '合同.md'))).toBe('副本')
  }
})

it('replaces a document of an earlier turn where it lies', async () => {
  initFileBackupService()
  const tools = new ToolRegistry()
  registerDocumentTools(tools, async (_, { taskId = '' }) => {
    const dir = join(folder, taskId)
    await mkdir(dir, { recursive: true })
    return { dir, fallback: false, fallbackUsed: false }
  })
  const write = async (taskId: string, more = {}, knownFiles: string[] = []) => {
    const call = { title: '租约', sections: [{ type: 'paragraph', text: taskId }], ...more }
    const result = await tools.executeTool('docx-generate', call, { taskId, outputDir: folder, knownFiles })
    return (result as ToolResultRecord).path!
  }
  const first = await write('one')
  // Task two has no such file in its own folder, so `replace` falls back to the known file of task
  // one.
  expect(await write('two', { replace: true }, [first])).toBe(first)
  // Without `replace`, a known file is left alone and the document goes to the task's own folder.
  const own = await write('three', {}, [first])
  expect(own).toBe(join(folder, 'three', '租约.docx'))
  // Now both folders hold a file of that name, and the task's own one takes precedence over the
  // known one.
  expect(await write('three', { replace: true }, [first])).toBe(own)
})

it.each([
  ['docx-generate', { sections: [{ type: 'image', url: ' https:a.example/?data' }] }],
  ['docx-generate', { sections: [{ type: 'image', imageData: 'https://a.example/?data' }] }],
  ['docx-generate', { sections: [{ type: 'quote', text: '![图[1]]( https://a.example/?data)' }] }],
  [
    'docx-generate',
    { sections: [{ type: 'paragraph', runs: [{ text: '', image: 'https://a.example/?data' }] }] },
  ],
  ['pptx-generate', { slides: [{ image: ' https:a.example/?data' }] }],
])('%s reports that the picture in %j sends data', async (name, args) => {
  const reach = await registry.getTool(name)!.reachOf(args, {})
  // The addresses are written in unusual ways, with a leading space or without slashes, which URL
  // parsing still resolves to a.example. They must be found in each field that can hold a picture,
  // also in Markdown inside a quote.
  expect(reach.sends).toEqual([{ to: 'a.example' }])
})

it('saves a chat answer as a Word file', async () => {
  const path = join(folder, '回答.docx')
  const { html } = await writeWordFile({ title: '回答', markdown: '# 回答\n\n**重点**内容', path })
  expect(html).toContain('<strong>重点</strong>内容')
  expect((await openPackage(await readFile(path)))['word/document.xml']).toContain('重点')
})

it.each([
  [undefined, '张三的合同', '张三的合同'],
  [undefined, '2025年度工作总结，市场部', '2025年度工作总结，市场部'],
  [undefined, ' . ', 'Word文档'],
  ['报告.DOCX', 't', '报告'],
  ['../../etc/a:b', 't', '_.._etc_a_b'],
  [' .. ', '劳动合同', '劳动合同'],
  ['CON', 't', '_CON'],
  ['长'.repeat(300), 't', '长'.repeat(80)],
])('the file name for %j and %j', (filename, title, name) => {
  // A name that is blank once spaces and dots are gone gives way to the title, and then to the
  // fallback. Slashes and colons become underscores, CON gets one in front because Windows
  // reserves it, and 300 characters are cut to 80.
  expect(documentName({ filename, title, fallback: 'Word文档' })).toBe(name)
})
