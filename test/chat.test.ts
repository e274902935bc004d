/*
 * Drives the chat page through whole conversations with scripted model replies, and checks the
 * page, the requests sent to the model and the files on disk. A test usually sets the replies,
 * opens a conversation, sends a message, and waits for text on the page before it looks at the
 * results. The tests share one program and its data, so their order matters: the second sends what
 * the first typed, the one about "continue" resumes the task stopped just before it, and the
 * chosen mode carries over from one test to the next.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import {
  ended,
  folder,
  models,
  newChat,
  page,
  press,
  program,
  restart,
  say,
  shown,
  startChat,
} from './startChat'
import { chooseMode, takeOfferedModel } from './user'

// Without a connection the first test meets a program that has no model yet; the model it accepts
// there serves the tests after it.
startChat({ isConnected: false })

test('sending without a model opens the connection dialog and keeps the typed text', async () => {
  await say('什么是事件循环？')
  // Waits for the focus, because an Enter pressed earlier could reach another element than the
  // selected service.
  await page.waitForSelector('.ai-services [aria-pressed="true"]:focus')
  await page.keyboard.press('Enter') // users often press Enter twice
  await takeOfferedModel(page)
  // The next test needs this text: it clicks the send button without typing anything.
  expect(await page.$eval('.composer textarea', (input) => input.value)).toBe('什么是事件循环？')
})

test('an answer is shown and formatted while it arrives, and can be stopped', async () => {
  // `stall` keeps the answer from finishing, so the formatting and the stop button can be checked
  // while the task is still running.
  models.play([{ reasoning: '先讲概念。', text: '它**一圈一圈**地取出任务。', stall: true }])
  await page.locator('.composer-send').click()
  await page.waitForSelector('.markdown strong')
  // The bold part can appear before the rest of the sentence, hence the polling. The expected text
  // has no asterisks, since they must have become formatting.
  await expect
    .poll(() => page.$eval('.markdown', (answer) => answer.textContent))
    .toBe('它一圈一圈地取出任务。')
  expect(await page.$('.thinking-text')).toBeNull()

  await press('停止')
  await shown('已停止')
  await ended()
  // A second request would mean that the task went on or tried again after the stop.
  expect(models.asked).toHaveLength(1)
})

test('an answer is revealed at the typing speed from the settings', async () => {
  // 12 characters repeated 20 times give 240, without any Markdown, so the length of the shown
  // text can be compared directly with the length of the answer.
  const answer = '春眠不觉晓，处处闻啼鸟。'.repeat(20)
  models.play([{ text: answer, stall: true }])
  const setPause = (value: number) =>
    page.$eval(
      '.typing-speed input[min="3"]',
      (slider, value) => {
        // Calls the setter of the prototype to get past a `value` property that a page framework
        // may have put on the element itself. After a plain assignment such a framework could take
        // the event for one without a change.
        Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(slider, String(value))
        slider.dispatchEvent(new Event('input', { bubbles: true }))
      },
      value,
    )
  await page.locator('.user-block').click()
  await page.locator('[role="menuitem"]::-p-text(外观)').click()
  await page.locator('dialog [role="tab"]::-p-text(打字机)').click()
  await setPause(100)
  await page.keyboard.press('Escape')
  await newChat()
  await say('背一首诗')
  // Counts as 0 while no answer has an element yet.
  const written = () => page.$$eval('.markdown', (answers) => answers.at(-1)?.textContent.length ?? 0)
  await expect.poll(written).toBeGreaterThan(0)
  expect(await written()).toBeLessThan(answer.length)
  // The dialog has been closed with Escape, but its slider is still in the document. The new pause
  // has to take effect on the answer that is already being revealed.
  await setPause(3)
  await expect.poll(written).toBe(answer.length)
  await press('停止')
  await ended()
})

test('stopping a task removes its question about the folder', async () => {
  // No folder is given, so the relative path `a.md` has no place yet and the task has to ask for
  // one.
  await newChat()
  await chooseMode(page, '智能体')
  models.play([{ calls: [{ name: 'file-write', args: { path: 'a.md', content: '# 一' } }] }])
  await say('写一个文件')
  await page.waitForSelector('.card-prompt ::-p-text(浏览…)')
  await press('停止')
  await page.waitForSelector('.card-prompt', { hidden: true })
  await shown('已停止')
})

test('simultaneous tasks ask their questions in their own conversations', async () => {
  // The replies are computed from each request, because two tasks are under way and a fixed list
  // could hand one task the reply meant for the other. A request without a tool result gets the
  // write, a later one the closing text.
  models.play(({ body }) =>
    body.messages.some(({ role }) => role === 'tool')
      ? { text: '写好了。' }
      : { calls: [{ name: 'file-write', args: { path: 'note.txt', content: '好\n' } }] },
  )
  const names = ['第一件事', '第二件事']
  for (const name of names) {
    await newChat()
    await chooseMode(page, '智能体')
    await say(name)
    // The question is left open while the next conversation starts, so that both tasks are waiting
    // at the same time.
    await page.waitForSelector('.card-prompt')
  }
  for (const name of names) {
    const own = join(program.home, name)
    mkdirSync(own)
    await page.locator(`.sidebar .list-row ::-p-text(${name})`).click()
    // Waits until the clicked conversation is the visible one; otherwise the folder could be typed
    // into the question of the other.
    await page.waitForSelector(`.row-said::-p-text(${name})`, { visible: true })
    await page.locator('.card-prompt ::-p-text(自定义输入)').setVisibility('visible').click()
    await page.locator('.card-text textarea').fill(own)
    await page.keyboard.press('Enter')
    await shown('写好了。')
    // In the first round the second task is still waiting for its answer, so this also shows that
    // its question does not appear in this conversation.
    expect(await page.$('.card-prompt')).toBeNull()
    // Both tasks write the same relative name, so a file in each folder proves that each answer
    // reached its own task.
    expect(readFileSync(join(own, 'note.txt'), 'utf8')).toBe('好\n')
  }
})

test('the folder that replaces a missing one stays chosen after a task that only answers', async () => {
  models.play([{ text: '好的。' }])
  // This folder is never created, which is what makes the task ask for another.
  await newChat({ path: join(program.home, 'gone'), name: 'gone' })
  await say('你好')
  await page.locator('.card-prompt ::-p-text(自定义输入)').setVisibility('visible').click()
  await page.locator('.card-text textarea').fill(folder)
  await page.keyboard.press('Enter')
  await shown('好的。')
  await ended()
  // The reply calls no tool, so the new folder has to be remembered without any file having been
  // written there.
  expect(await page.$eval('.composer-bar', (bar) => bar.textContent)).toContain(basename(folder))
})

test('a task deletes files only with consent, and each of its changes can be undone', async () => {
  const [page1, old] = [join(folder, 'index.html'), join(folder, 'old.html')]
  writeFileSync(old, '<p>旧</p>\n')
  // The delete call also carries an `ls` command, yet the question must speak of deleting
  // old.html. In the shell command, U+202E is the right-to-left override, which makes the text
  // after it display reversed; the approval has to spell the character out instead of applying it.
  models.play([
    {
      text: '先写首页。',
      calls: [{ name: 'file-write', args: { path: page1, content: '<h1>小店</h1>\n' } }],
    },
    { text: '旧页面不要了。', calls: [{ name: 'file-delete', args: { path: old, command: 'ls' } }] },
    { calls: [{ name: 'shell-exec', args: { command: 'ls \u202egpj.a; sed -i d ~/.bashrc' } }] },
    { text: '首页做好了。' },
  ])
  await newChat({ path: folder, name: 'shop' })
  await say('做一个小店的首页')
  await shown('不会自动放行')
  await shown('会删除 old.html，可以撤销')
  // The question is still open here, so nothing may have been deleted yet.
  expect(existsSync(old)).toBe(true)
  await press('允许执行')
  await page.waitForSelector('.row-approval ::-p-text(U+202E)')
  const command = await page.$eval('.row-approval pre', (text) => text.textContent)
  expect(command).toBe('ls U+202Egpj.a; sed -i d ~/.bashrc')
  await press('拒绝')
  await shown('首页做好了。')
  await ended()
  expect(existsSync(old)).toBe(false)
  expect(readFileSync(page1, 'utf8')).toBe('<h1>小店</h1>\n')
  await page.waitForSelector('.run-files') // reported shortly after the end
  expect(await page.$$eval('.run-files span', (names) => names.map((name) => name.textContent))).toEqual([
    'index.html',
  ])

  // A change by hand after the task means that undoing would lose the user's text. The first click
  // therefore may do no more than warn.
  writeFileSync(page1, '<h1>小店</h1>\n<p>手写的</p>\n')
  await page.locator('.row-tool ::-p-text(撤销)').click()
  await shown('此后文件又有改动')
  expect(existsSync(page1)).toBe(true)
  await press('仍要恢复')
  await shown('已撤销')
  await shown('查看被替换的内容')
  // The file did not exist before the task, so restoring the earlier state means removing it.
  expect(existsSync(page1)).toBe(false)
})

test('the changes of a command are shown, and undone with one click', async () => {
  const names = ['thesis.md', 'data.csv']
  // Each file contains its own name, so mixed-up contents would be noticed after the undo.
  for (const name of names) writeFileSync(join(folder, name), `${name} 的内容\n`)
  // One command makes three kinds of change: it empties a file, renames another and creates a
  // folder that stays empty.
  models.play([
    {
      calls: [{ name: 'shell-exec', args: { command: '> thesis.md; mv data.csv 数据.csv; mkdir -p notes' } }],
    },
    { text: '整理好了。', calls: [{ name: 'task_complete', args: {} }] },
  ])
  await newChat({ path: folder, name: 'shop' })
  await say('整理一下文件')
  await shown('整理好了。')
  await ended()
  expect(existsSync(join(folder, 'data.csv'))).toBe(false)
  await press('改动')
  const kinds = await page.$$eval('.command-changes .tool .tool-verb', (verbs) =>
    verbs.map(({ textContent }) => textContent),
  )
  // Sorted, so that the order in which the changes are listed does not matter.
  expect(kinds.toSorted()).toEqual(['修改', '新增', '移动'])
  await press('全部撤销')
  await page.locator('dialog ::-p-text(撤销 3 个)').click()
  await page.waitForSelector('.chat ::-p-text(全部撤销)', { hidden: true })
  for (const name of names) expect(readFileSync(join(folder, name), 'utf8')).toBe(`${name} 的内容\n`)
  // Undoing a move has to remove the new name as well as bring back the old one.
  expect(existsSync(join(folder, '数据.csv'))).toBe(false)
})

test('a task that was interrupted by the program’s end can be resumed', async () => {
  // The first step completes and the second reply stalls, so the program is killed in a task that
  // is partly done.
  models.play([
    { calls: [{ name: 'file-write', args: { path: 'one.txt', content: '1\n' } }] },
    { text: '还有一个……', stall: true },
  ])
  await newChat({ path: folder, name: 'shop' })
  await say('写两个文件')
  await shown('还有一个')
  await page.locator('.composer textarea').fill('然后写第三个')
  // The kill leaves no time for saving, so the unsent draft must be in the stored settings
  // beforehand.
  await page.waitForFunction(async () =>
    JSON.stringify(await hostApi.database.findAll('settings')).includes('然后写第三个'),
  )
  await program.kill()

  models.play([
    { calls: [{ name: 'file-write', args: { path: 'two.txt', content: '2\n' } }] },
    { text: '两个都写好了。' },
  ])
  await restart()
  await shown('还有一个')
  await page.waitForFunction(() => document.querySelector('textarea')?.value === '然后写第三个')
  await page.locator('.run-unfinished ::-p-text(继续)').click()
  await shown('两个都写好了。')
  const calls = await page.$$eval('.tool-verb', (labels) => labels.map((label) => label.textContent))
  // One label is from before the kill and one from after it. Repeating the first step would give
  // three.
  expect(calls).toEqual(['写入', '写入'])
  expect(readFileSync(join(folder, 'two.txt'), 'utf8')).toBe('2\n')
  // The first request after resuming must already hold the goal and the result of the first write,
  // or the model could not know what is done.
  const sent = models.asked[0]?.body.messages ?? []
  expect(JSON.stringify(sent)).toContain('写两个文件')
  expect(sent.find(({ role }) => role === 'tool')?.content).toContain('one.txt')
})

test('the output of a command is shown while it runs, and remains after a stop', async () => {
  // The command text does not contain 42, so that number can come from the output alone. The sleep
  // then keeps the command running until the stop.
  models.play([{ calls: [{ name: 'shell-exec', args: { command: "expr 6 '*' 7; sleep 60" } }] }])
  await newChat({ path: folder, name: 'shop' })
  await say('运行测试')
  await shown('正在运行 expr')
  await page.waitForSelector('.tool-output')
  await press('停止')
  await shown('已停止')
  expect(await page.$eval('.tool-output', (output) => output.textContent)).toBe('42')
})

test('typing "continue" resumes the stopped task, even after another question', async () => {
  // No new conversation is opened: this question follows the task that the test before has
  // stopped.
  models.play([{ text: '停在测试上。', calls: [{ name: 'no_action_needed', args: {} }] }])
  await say('做到哪里了？')
  await shown('停在测试上。')
  await ended()
  await shown('可以接着做')
  models.play([{ text: '测试通过了。' }])
  await say('继续')
  await shown('测试通过了。')
  await ended()
  // The request must carry the goal and the command of the stopped task, not just the question
  // asked in between. JSON leaves single quotes unescaped, so the command can be searched for as
  // it was written.
  const sent = JSON.stringify(models.asked[0]?.body.messages)
  for (const words of ['运行测试', '任务曾经中断', "expr 6 '*' 7"]) expect(sent).toContain(words)
})

test('a task whose model service fails asks how to continue, and accepts an answer in the composer', async () => {
  const steps = [{ action: '写网页', verification: 'todo.html 存在', targetFiles: ['todo.html'] }]
  const requirement = { title: '待办', description: '一个网页', priority: 'high', dependencies: [], steps }
  // A request without tools is answered with the plan. Requests with tools fail with status 400
  // until the user's answer appears in the messages; then comes the write, and after its result
  // the completion.
  models.play(({ body: { tools = [], messages } }) => {
    if (tools.length === 0)
      return { text: JSON.stringify({ understanding: '做一个网页', requirements: [requirement] }) }
    if (!JSON.stringify(messages).includes('叫 todo.html')) return { status: 400, error: 'no such name' }
    return messages.at(-1)?.role !== 'tool'
      ? { calls: [{ name: 'file-write', args: { path: 'todo.html', content: '<ul></ul>\n' } }] }
      : { text: '网页做好了。', calls: [{ name: 'task_complete', args: {} }] }
  })
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '规划')
  await say('做一个待办应用')
  await page.waitForSelector('.card-prompt')
  // Goes through the composer while the card is open, and has to count as the answer to the card.
  await say('叫 todo.html 就行')
  await page.waitForSelector('.card-prompt', { hidden: true })
  await page.waitForSelector('.run-files ::-p-text(todo.html)')
  expect(readFileSync(join(folder, 'todo.html'), 'utf8')).toBe('<ul></ul>\n')
  // The mode also applies to conversations opened later, so planning would otherwise affect the
  // following tests.
  await chooseMode(page, '智能体')
})

test('a storage error is reported at once, and the data is stored as soon as possible', async () => {
  const records = join(program.home, 'data/database/conversations')
  // Moved away rather than deleted, so that the conversations of the earlier tests survive.
  renameSync(records, `${records}-away`)
  writeFileSync(records, '') // no folder can be created where a file exists
  models.play([{ text: '记下了。' }])
  await newChat()
  await say('这句话先别丢')
  await shown('暂时无法保存')
  await shown('记下了。')
  // The file has to go first, since a folder cannot be renamed onto an existing file.
  rmSync(records)
  renameSync(`${records}-away`, records)
  // No further message is sent, so the notice can disappear only if the program tries again by
  // itself. The files are read after that.
  await page.waitForSelector('.storage-problem', { hidden: true })
  const stored = readdirSync(records).map((name) => readFileSync(join(records, name), 'utf8'))
  expect(stored.join()).toContain('这句话先别丢')
})

test('deleting a conversation ends its tasks and deletes their data', async () => {
  models.play([{ text: '写到一半', stall: true }])
  await newChat()
  await say('这件事不做了')
  await shown('写到一半')
  await page.locator('.sidebar .list-row::-p-text(这件事不做了)').hover()
  await page.locator('[aria-current="true"] [title="删除对话"]').click()
  await page.locator('.conversation-question [data-danger]').click()
  await page.waitForFunction(async () => (await hostApi.agent.listRunning()).taskIds.length === 0)
  await page.waitForFunction(async () => {
    // Tasks of earlier tests must still be listed; an empty result would not show that just this
    // conversation's data was deleted.
    const { items } = await hostApi.database.findAll('agent_tasks')
    return items.length > 0 && !JSON.stringify(items).includes('这件事不做了')
  })
})
