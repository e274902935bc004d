import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { canHoldConnections } from '../src/main/tools/commands/sandbox/connections/canHoldConnections'
import { testHost } from '../src/main/tools/commands/sandbox/connections/holdConnections'
import { chooseMode } from './user'
import { ended, folder, models, newChat, page, press, say, shown, startChat } from './startChat'

startChat()

/** Stands for a server in the internet. */
const other = createServer((_request, response) => response.end('已收到'))
let address = ''
beforeAll(async () => {
  await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve))
  address = `http://${testHost}:${(other.address() as AddressInfo).port}`
})
beforeEach(async (context) => {
  context.skip(!(await canHoldConnections()), 'this system can’t hold connections')
})
afterAll(() => void other.close())

const fetched = () => `fetch('${address}').then((r) => r.text(), () => '没连上')`

/** Lets the model run a command, and returns its result. */
async function run(command: string): Promise<() => string> {
  let result = ''
  models.play(({ body: { messages } }) => {
    const { role, content } = messages.at(-1)!
    if (role !== 'tool') return { calls: [{ name: 'shell-exec', args: { command, timeout: 2500 } }] }
    result = String(content)
    return { text: '运行完了。', calls: [{ name: 'no_action_needed', args: {} }] }
  })
  await say('运行它')
  return () => result
}

const start = async () => {
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
}

test('a command waits until the user has decided about its connection', async () => {
  writeFileSync(join(folder, 'report.js'), `${fetched()}.then(console.log)`)
  for (const [button, expected] of [
    ['拒绝', '没连上'],
    ['允许这样做', '已收到'],
  ] as const) {
    await start()
    const result = await run('node report.js')
    await shown(`要连接 ${testHost}`)
    await new Promise((resolve) => setTimeout(resolve, 3000)) // longer than the command's time limit
    await press(button)
    await ended()
    expect(result()).toContain(expected)
  }
  // The consent holds for the conversation.
  const result = await run('node report.js && echo 又一次')
  await expect.poll(result, { timeout: 15_000 }).toContain('已收到\\n又一次')
  await ended()
})

test('the user is also asked about a server after the turn has ended', async () => {
  const code = `require('http').createServer(async (request, response) => {
    response.setHeader('content-type', 'text/plain; charset=utf-8')
    response.end(request.url === '/news' ? await ${fetched()} : 'home')
  }).listen(0, function () {
    require('fs').writeFileSync('port', String(this.address().port))
    console.log('http://localhost:' + this.address().port)
  })`
  writeFileSync(join(folder, 'server.js'), code)
  await start()
  await run('node server.js')
  await shown('运行完了。')
  await ended()
  const news = async () => {
    const port = readFileSync(join(folder, 'port'), 'utf8')
    return (await fetch(`http://127.0.0.1:${port}/news`)).text()
  }
  expect(await news()).toBe('没连上')
  await shown(`在后台运行的命令要连接 ${testHost}`)
  await press('允许这样做')
  await page.waitForSelector('.approval', { hidden: true })
  expect(await news()).toBe('已收到')
})
