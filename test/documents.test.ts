import { readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { Document, Packer, Paragraph } from 'docx'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openPackage, textOf } from '../src/main/tools/documents/testPackage'
import { folder, models, newChat, page, say, startChat } from './startChat'
import { chooseMode, openEditorWindow, refuseTrust, reload } from './user'

/** A server outside the program, which counts its requests. */
let calls = 0
const outside = createServer((_, response) => {
  calls++
  response.end()
})
beforeAll(() => new Promise<void>((ready) => outside.listen(0, '127.0.0.1', ready)))
afterAll(() => void outside.close())
startChat({ folderName: 'staff' })

const contract = () => ({
  title: '劳动合同',
  docSubType: 'contract',
  sections: [
    { type: 'heading', level: 1, text: '第一条 合同期限' },
    { type: 'paragraph', text: '自2025年1月1日起，为期三年。' },
    { type: 'table', headers: ['项目', '金额'], rows: [['基本工资', '15,000']] },
    { type: 'code-block', language: 'mermaid', text: 'graph LR\n A[签订合同] --> B[入职]' },
    {
      type: 'image',
      text: '公章',
      url: `http://127.0.0.1:${(outside.address() as AddressInfo).port}/seal.png`,
    },
  ],
})
const wages = {
  title: '工资表',
  sheets: [
    {
      name: '工资',
      headers: ['姓名', '工资'],
      rows: [
        ['张伟', 15000],
        ['合计', { formula: 'SUM(B2:B2)' }],
      ],
    },
  ],
}
const briefing = {
  title: '入职说明',
  slides: [{ title: '入职说明' }, { title: '第一天', content: ['签订合同', '领取电脑'] }],
}

test('a task creates a valid Word file, workbook and presentation, and names them in the chat', async () => {
  models.play([
    { text: '先写合同。', calls: [{ name: 'docx-generate', args: contract() }] },
    {
      calls: [
        { name: 'xlsx-generate', args: wages },
        { name: 'pptx-generate', args: briefing },
        { name: 'file-write', args: { path: '须知.md', content: '请带**身份证**。' } },
      ],
    },
    { calls: [{ name: 'shell-exec', args: { command: 'mv .quorvel-output/*/入职说明.pptx .' } }] },
    { text: '三份文件都准备好了。' },
  ])
  await newChat({ path: folder, name: 'staff' })
  await say('写一份劳动合同，附工资表和入职说明的幻灯片')
  await page.waitForSelector('.chat ::-p-text(三份文件都准备好了。)')
  await page.waitForSelector('.run-files')

  const output = join(folder, '.quorvel-output')
  const [task = ''] = readdirSync(output)
  const open = (name: string) => openPackage(readFileSync(join(output, task, name)))
  const word = await open('劳动合同.docx')
  expect(textOf(word['word/document.xml']!, 'w:t')).toContain('自2025年1月1日起，为期三年。')
  expect(Object.keys(word).join()).toMatch(/word\/media\/\S+?\.png/) // the diagram
  expect((await open('工资表.xlsx'))['xl/worksheets/sheet1.xml']).toContain('<f>SUM(B2:B2)</f>')
  const slides = await openPackage(readFileSync(join(folder, '入职说明.pptx')))
  expect(slides['ppt/slides/slide2.xml']).toContain('领取电脑')
  const named = await page.$$eval('.run-files span', (names) => names.map((name) => name.textContent))
  expect(named).toEqual(expect.arrayContaining(['劳动合同.docx', '工资表.xlsx', '入职说明.pptx']))
})

const readingSheet = () => page.waitForSelector('iframe.docx-preview-sheet[style*="height"]')
const textOnSheet = () => page.$eval('iframe', ({ contentDocument }) => contentDocument?.body.innerText)

test('the Word file is shown beside the conversation, without loading external content', async () => {
  await page.locator('.run-files ::-p-text(劳动合同.docx)').click()
  await readingSheet()
  expect(await textOnSheet()).toContain('自2025年1月1日起，为期三年。')
  expect(calls).toBe(0)
  await page.keyboard.press('Escape')
  await page.waitForSelector('.side-panel', { hidden: true })
  const errorsSoon = page.evaluate(async () => {
    let errors = 0
    window.addEventListener('error', () => errors++)
    await new Promise((later) => setTimeout(later, 300))
    return errors
  })
  expect(await errorsSoon).toBe(0)
})

test('workbooks and presentations are shown, too, and a Word file in its current state', async () => {
  await page.locator('.run-files ::-p-text(工资表.xlsx)').click()
  await page.waitForSelector('.file-view td::-p-text(张伟)')
  await page.locator('.run-files ::-p-text(入职说明.pptx)').click()
  await page.waitForSelector('.file-view ::-p-text(领取电脑)')

  const output = join(folder, '.quorvel-output')
  const path = join(output, readdirSync(output)[0]!, '劳动合同.docx')
  const before = readFileSync(path)
  const openFile = (page: Page, name: string) => page.locator(`.run-files ::-p-text(${name})`).click()
  const changed = new Document({ sections: [{ children: [new Paragraph('为期五年。')] }] })
  writeFileSync(path, await Packer.toBuffer(changed))
  await openFile(page, '劳动合同.docx')
  await page.waitForSelector('article.docx-preview-sheet ::-p-text(为期五年)')
  const editor = await openEditorWindow(page)
  await refuseTrust(editor)
  await editor.locator('.task-bar [title="历史任务"]').click()
  await editor.locator('.task-history ::-p-text(写一份劳动合同)').click()
  await openFile(editor, '劳动合同.docx')
  await editor.waitForSelector('.workspace-document ::-p-text(为期五年)')
  await openFile(editor, '须知.md')
  await editor.waitForSelector('.workspace-document strong::-p-text(身份证)')
  await editor.close()
  writeFileSync(path, before)
  utimesSync(path, 0, 0)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await readingSheet()
})

test('a document without a stored preview is shown from its Markdown copy', async () => {
  const forgotten = { id: 'pending_artifacts_v1', value: null, changedAt: Date.now() + 1000 }
  await page.evaluate((record) => hostApi.database.create('settings', record), forgotten)
  await reload(page)
  await page.locator('.run-files ::-p-text(劳动合同.docx)').click()
  await page.waitForSelector('article.docx-preview-sheet ::-p-text(为期三年)')
})

test('an answer in plain chat is saved as a Word file, which can be shown like any other', async () => {
  models.play([{ text: '好的，说明如下：\n\n## 事件循环\n\n它**一圈一圈**地取出任务。' }])
  await page.evaluate(() => document.dispatchEvent(new Event('menu:file:new-chat')))
  await chooseMode(page, '对话')
  await page.locator('.composer textarea').fill('什么是事件循环？')
  await page.keyboard.press('Enter')
  await page.locator('.message-actions ::-p-text(导出 Word)').click()
  await page.locator('.run-files ::-p-text(事件循环.docx)').click()
  await readingSheet()
  expect(await textOnSheet()).toContain('它一圈一圈地取出任务。')
  const path = await page.$eval('.run-files button', (file) => file.getAttribute('title')!)
  const word = await openPackage(readFileSync(path))
  expect(textOf(word['word/document.xml']!, 'w:t')).toBe('事件循环它一圈一圈地取出任务。')
})

test('the model is told when the Word file that its command has written is damaged', async () => {
  models.play(({ body: { messages } }) =>
    messages.some(({ role }) => role === 'tool')
      ? { text: '我重新做一份。' }
      : { calls: [{ name: 'shell-exec', args: { command: 'printf nonsense > notice.docx' } }] },
  )
  await newChat({ path: folder, name: 'staff' })
  await chooseMode(page, '智能体')
  await say('用命令生成通知 notice.docx')
  await page.waitForSelector('.chat ::-p-text(我重新做一份。)')
  expect(JSON.stringify(models.asked.at(-1)!.body.messages)).toContain('无法解析 DOCX 文件')
})

test('the side panel switches to the new version of a document, which is marked in the list', async () => {
  const write = (text: string) => {
    const args = { title: '放假通知', sections: [{ type: 'paragraph', text }] }
    models.play([{ calls: [{ name: 'docx-generate', args }] }, { text: `写好了：${text}` }])
  }
  await newChat({ path: folder, name: 'staff' })
  await chooseMode(page, '智能体')
  write('放假七天。')
  await say('写一份放假通知')
  await page.locator('.run-files ::-p-text(放假通知.docx)').click()
  await vi.waitFor(async () => expect(await textOnSheet()).toContain('放假七天。'), 20_000)
  write('放假八天。')
  await say('改成八天')
  await vi.waitFor(async () => expect(await textOnSheet()).toContain('放假八天。'), 20_000)
  await page.locator('[aria-label="返回列表"]').click()
  const marked = await page.$$eval('.side-list .list-row', (rows) =>
    rows.map((row) => row.textContent?.includes('最新版本')),
  )
  expect(marked).toEqual([true, false])
})
