/*
 * Runs the conversation export and the Word document writer against real files in a temporary
 * folder, which is created before each test and deleted after it. The Word conversion and the page
 * notification are replaced by simple functions, so the tests check names, locations and results
 * rather than the Word format.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { writeDocument } from './document'
import { exportConversation } from './export'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvel-chat-'))
  vi.stubEnv('QUORVEL_USER_DATA', folder)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

it('keeps one readable copy of each conversation, and deletes it with the conversation', async () => {
  const conversation = {
    id: 'c1',
    title: '../..\\计划: 第一版',
    messages: [{ role: 'user', content: '你好' }],
  }
  const other = { ...conversation, id: 'c2', title: '别的' }
  // Both exports run at once and update the same index, so this also covers their queueing.
  await Promise.all([exportConversation(conversation), exportConversation(other)])
  const messages = [...conversation.messages, { role: 'assistant', content: '你好！' }]
  const copy = await exportConversation({ ...conversation, messages })
  const files = async () => (await readdir(join(folder, 'captures'))).filter((name) => name !== 'index.json')
  // Two conversations with a .json and a .md file each. The second export of c1 has the same title
  // and therefore reuses its file name instead of adding a pair.
  expect(await files()).toHaveLength(4)
  expect(copy).toMatchObject({ success: true })
  if (!copy.success) return
  expect(await readFile(copy.mdPath, 'utf8')).toContain('## AI\n\n你好！')
  expect(JSON.parse(await readFile(copy.jsonPath, 'utf8'))).toMatchObject({ id: 'c1', messages })
  // An export without messages deletes the copy, which leaves only the files of c2.
  await exportConversation({ ...conversation, messages: [] })
  expect((await files()).every((name) => name.startsWith('别的'))).toBe(true)
})

it('saves an answer as a Word file with its Markdown source, and notifies the page', async () => {
  const notifyPage = vi.fn()
  const services = {
    outputFolder: () => join(folder, 'output'),
    writeWordFile: async ({ markdown, path }: { markdown: string; path: string }) => {
      await writeFile(path, markdown)
      return { html: '<p>正文</p>', notes: [] }
    },
    notifyPage,
  }
  const answer = await writeDocument(services, '正文', '周报/七月', 'docx', '../x')
  expect(answer).toMatchObject({ success: true, name: '周报_七月.docx', size: 6 })
  // The separator at the end keeps a sibling folder whose name merely begins with "output" from
  // passing.
  if (answer.success) expect(answer.path.startsWith(join(folder, 'output') + sep)).toBe(true)
  expect(notifyPage.mock.calls[0]?.[1]).toMatchObject({ source: 'auto-gen', html: '<p>正文</p>' })
  const next = await writeDocument(services, '别的正文', '周报/七月', 'docx', '../x')
  expect(next).toMatchObject({ name: '周报_七月 (2).docx' })
  const broken = { ...services, writeWordFile: () => Promise.reject(new Error('磁盘已满')) }
  expect(await writeDocument(broken, '正文', '周报', 'docx')).toEqual({ success: false, error: '磁盘已满' })
})
