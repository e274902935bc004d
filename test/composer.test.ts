/*
 * Tests the message field and what is sent with a message: input methods, attachments, skills,
 * pictures and a model added by the user. Input goes in through the page or the browser's
 * debugging protocol, and the result is read from the page and from the last request the model
 * server received. The tests share one program, so several of them undo a setting or clear the
 * field at the end for the sake of the next.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ended, models, page, program, restart, say, startChat } from './startChat'
import { chooseMode } from './user'

startChat()

const typed = () => page.$eval('.composer textarea', (field) => field.value)
const lastAsked = () => models.asked.at(-1)!.body

/**
 * Waits for the message to appear before waiting for the end, so that an earlier task's end is not
 * taken for this one's. The text goes into the selector as it is, so an unmatched bracket would
 * break it.
 */
async function ask(text: string): Promise<void> {
  await say(text)
  await page.waitForSelector(`.row-said ::-p-text(${text})`)
  await ended()
}

test('the Enter key that confirms a word of an input method sends nothing', async () => {
  models.play([{ text: '你好！' }])
  await page.locator('.composer textarea').click()
  // Compositions need the debugging protocol; ordinary key presses do not create them.
  const keyboard = await page.createCDPSession()
  await keyboard.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 })
  // 229 is the key code browsers report while an input method handles the key, even though `key`
  // says Enter.
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter })
  await keyboard.send('Input.insertText', { text: '你好' })
  expect(await typed()).toBe('你好')
  expect(models.asked).toHaveLength(0)
  // The composition is over, so the same key now has to send.
  await page.keyboard.press('Enter')
  await page.waitForSelector('.row-said ::-p-text(你好)')
  await ended()
})

test('a word that is being typed with an input method stays intact while a message is sent', async () => {
  models.play([{ text: '好。' }])
  const keyboard = await page.createCDPSession()
  await page.locator('.composer textarea').fill('第一句')
  await page.keyboard.press('Enter')
  // Composing starts right after Enter and goes on in steps of 100 ms, so that the page's updates
  // for the sent message fall in between. Rewriting the field at such a moment would break off the
  // word.
  for (const text of ['z', 'zh', 'zhong', 'zhongguo']) {
    await keyboard.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
    await new Promise((pressed) => setTimeout(pressed, 100))
  }
  await page.waitForSelector('.row-said ::-p-text(第一句)')
  await keyboard.send('Input.insertText', { text: '中国' })
  // Had the composition been broken off, its letters could remain next to the finished word.
  await expect.poll(typed).toBe('中国')
  await ended()
  await page.locator('.composer textarea').fill('')
})

test('attachments and settings are sent with a question, the attachments only once', async () => {
  const folder = join(program.home, '附件')
  mkdirSync(folder)
  writeFileSync(join(folder, '报价.csv'), '桌子,300\n')
  const chooser = await page.$('input[type="file"]')
  await chooser!.uploadFile(join(folder, '报价.csv'))
  await page.waitForSelector('.attachment-chip ::-p-text(报价.csv)')
  const skill = join(program.home, '.rezazevar', 'skills', 'monthly')
  mkdirSync(skill, { recursive: true })
  writeFileSync(join(skill, 'SKILL.md'), '---\nname: 月报\ndescription: 写月报\n---\n先列数字，再说原因。\n')
  await page.locator('.composer textarea').click()
  await page.keyboard.type('/')
  await page.waitForSelector('.picker ::-p-text(月报)')
  for (const key of ['Enter', 'Enter'] as const) await page.keyboard.press(key)
  await page.waitForSelector('.attachment-chip ::-p-text(月报)')
  // The slash was just for opening the list and must not stay in the message.
  expect(await typed()).toBe('')
  await page.locator('[aria-label^="深度思考"]').click()
  await ask('桌子多少钱？')
  expect(await page.$('.attachment-chip')).toBeNull()
  const sent = JSON.stringify(lastAsked().messages)
  // The parts come from the attached file, from the skill and from the thinking switch; none of
  // them was typed into the field.
  for (const part of ['桌子,300', '先列数字，再说原因。', '深入、全面地思考']) expect(sent).toContain(part)
  // Switches deep thinking off again for the tests that follow.
  await page.locator('[aria-label^="深度思考"]').click()
})

test('pictures can be pasted and files dropped; text copied with a picture is pasted as text', async () => {
  const give = (type: 'paste' | 'drop', files: string[], text = '') =>
    page.evaluate(
      (type, files, text) => {
        const data = new DataTransfer()
        // The content is one byte long, which is why the titles below say 1 B.
        for (const name of files) data.items.add(new File(['x'], name, { type: 'image/png' }))
        if (text) data.setData('text/plain', text)
        const options = { bubbles: true, cancelable: true }
        const event =
          type === 'paste'
            ? new ClipboardEvent(type, { ...options, clipboardData: data })
            : new DragEvent(type, { ...options, dataTransfer: data })
        // A drop goes to the body, so files must be accepted outside the field too.
        const target = type === 'paste' ? document.querySelector('.composer textarea') : document.body
        return target!.dispatchEvent(event) // false when the page has handled the event
      },
      type,
      files,
      text,
    )
  const attached = () =>
    page.$$eval('.attachment-chip', (chips) => chips.map((chip) => chip.getAttribute('title')))
  // Here the text is just the path of the picture, so the picture is what counts.
  expect(await give('paste', ['截图.png'], '/home/me/截图.png')).toBe(false)
  expect(await give('drop', ['照片.png', '图.png'])).toBe(false)
  await page.waitForFunction(() => document.querySelectorAll('.attachment-chip').length === 3)
  // This text has a content of its own, as with copied table cells. The page leaves the event to
  // the browser, and no fourth attachment may appear.
  expect(await give('paste', ['表格.png'], '桌子 300')).toBe(true)
  expect(await attached()).toEqual(['截图.png（1 B）', '照片.png（1 B）', '图.png（1 B）'])
  await page.locator('[title="移除全部附件"]').click()
  expect(await attached()).toEqual([])
})

test('a picture is converted to a supported format and size, even when the message is sent at once', async () => {
  await page.locator('.composer textarea').fill('图里有什么？')
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(9000, 9)
    // Without a context, convertToBlob would be rejected. It returns a PNG unless told otherwise.
    canvas.getContext('2d')
    const picture = await canvas.convertToBlob()
    const data = new DataTransfer()
    data.items.add(new File([picture], '长图.png', { type: 'image/png' }))
    const field = document.querySelector('.composer textarea')!
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, clipboardData: data }))
    // Follows the paste without a pause, so the conversion cannot have finished yet and sending
    // has to wait for it.
    field.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, key: 'Enter' }))
  })
  await page.waitForSelector('.row-said ::-p-text(图里有什么？)')
  await ended()
  // A PNG was pasted, so a JPEG in the request proves the conversion.
  expect(JSON.stringify(lastAsked().messages)).toContain('data:image/jpeg;base64,')
})

test('attaching a file that plain answers cannot read suggests the agent', async () => {
  const contract = join(program.home, '合同.doc')
  writeFileSync(contract, new Uint8Array([80, 75, 3, 4, 0, 0]))
  const chooser = await page.$('input[type="file"]')
  await chooser!.uploadFile(contract)
  await page.locator('.attachment-bar .button::-p-text(换成「智能体」来读)').click()
  await page.waitForSelector('.mode-dropdown-trigger ::-p-text(智能体)')
  await page.locator('[title="移除全部附件"]').click()
  // Undoes the switch to the agent, which would otherwise stay for the next test.
  await chooseMode(page, '对话')
})

test('a model that the user has added is used with its key, also after a restart', async () => {
  await page.locator('.composer-model').click()
  await page.locator('.model-menu ::-p-text(配置自定义模型)').click()
  // 406 characters, so a key that is cut off anywhere on its way would be noticed.
  const longKey = `sk-own${'x'.repeat(400)}`
  const fields = {
    接口地址: models.baseUrl,
    'API Key': longKey,
    模型名称: 'own-model',
    显示名称: '我的模型',
  }
  for (const [label, value] of Object.entries(fields)) {
    await page.locator(`.custom-model ::-p-aria([name="${label}"][role="textbox"])`).click()
    // Enters the whole value at once, without a key press for each character.
    await page.keyboard.sendCharacter(value)
  }
  models.play([{ text: '好' }])
  await page.locator('::-p-text(添加模型)').click()
  await page.waitForSelector('dialog', { hidden: true })
  await page.locator('.composer-model').click()
  await page.locator('.model-menu ::-p-text(我的模型)').click()
  await program.quit()

  await restart()
  await page.waitForSelector('.composer-model ::-p-text(我的模型)')
  await ask('你是谁？')
  // Shows that the key survived the restart at full length.
  expect(models.asked.at(-1)!.headers.authorization).toBe(`Bearer ${longKey}`)
  expect(lastAsked().model).toBe('own-model')

  // Status 401 means that the key was not accepted, so the error has to offer the way to the
  // settings.
  models.play([{ status: 401 }])
  await ask('还在吗？')
  await page.locator('::-p-text(打开 API 设置)').click()
  const value = (field: string) => page.$eval(field, (input) => (input as HTMLInputElement).value)
  await page.waitForSelector('#ai-key')
  // The settings must open with the address and key of the added model, the ones that were just
  // refused.
  expect([await value('#ai-address'), await value('#ai-key')]).toEqual([models.baseUrl, longKey])
})
