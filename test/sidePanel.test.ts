import { spawn } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ended, folder, models, newChat, page, program, say, shown, startChat } from './startChat'
import { choosePlace, pressKeys, register, signOut } from './user'

/** Receives the results of the requests that the previewed page tries to make. */
let reportAttempts: (attempts: Record<string, string>) => void
const reportedAttempts = new Promise<Record<string, string>>((resolve) => (reportAttempts = resolve))
const outside = createServer((request, response) => {
  const { searchParams } = new URL(request.url!, 'http://outside')
  if (searchParams.size > 0) reportAttempts(Object.fromEntries(searchParams))
  response.end()
})
beforeAll(() => new Promise<void>((ready) => outside.listen(0, '127.0.0.1', ready)))
afterAll(() => void outside.close())
startChat()

const write = (path: string, content: string) => ({ name: 'file-write', args: { path, content } })
const done = { name: 'task_complete', args: {} }
const openTab = (name: string) => page.locator(`.side-panel [role="tab"]::-p-text(${name})`).click()

async function begin(goal: string): Promise<void> {
  await newChat({ path: folder, name: 'shop' })
  await say(goal)
}

test('created and changed files are shown beside the chat in their current state', async () => {
  writeFileSync(join(folder, 'prices.json'), '{ "tea": 12 }\n')
  const edit = { filePath: join(folder, 'prices.json'), oldString: '12', newString: '15' }
  models.play([
    { calls: [{ name: 'file-read', args: { path: join(folder, 'prices.json') } }] },
    { calls: [{ name: 'replace-in-file', args: edit }, write('说明.md', '# 涨价\n\n茶**贵了**三元。\n')] },
    { text: '改好了。', calls: [done] },
    { calls: [{ name: 'file-read', args: { path: '说明.md' } }] },
    { calls: [write('说明.md', '# 降价\n')] },
    { text: '又改好了。', calls: [done] },
  ])
  await begin('茶涨价到 15 元')
  await shown('改好了。')
  await ended()
  await page.locator('[aria-label="打开详情面板"]').click()
  await openTab('变更')
  await page.locator('.side-panel .file-diff-card ::-p-text(prices.json)').click()
  await page.waitForSelector('.side-panel [data-type="add"]::-p-text("tea": 15)')
  await openTab('全部文件')
  await page.waitForSelector('.side-tree button')
  await page.focus('.side-tree button')
  await page.keyboard.press('End')
  await page.keyboard.press('ArrowUp')
  await page.waitForSelector('.side-tree :focus::-p-text(prices.json)')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.file-text::-p-text("tea": 15)')
  await openTab('产物')
  const made = await page.$$eval('.side-list .list-row span', (names) =>
    names.map((name) => name.textContent),
  )
  expect(made).toEqual(['说明.md'])
  await page.locator('.side-list ::-p-text(说明.md)').click()
  await page.waitForSelector('.file-text strong::-p-text(贵了)')
  await say('算了，降价')
  await page.waitForSelector('.file-text h1::-p-text(降价)')
  await ended()
})

test('a file that can’t be drawn is shown as plain text, and the rest of the page stays', async () => {
  writeFileSync(join(folder, 'odd.txt'), '怪\n字')
  await page.evaluate(() => {
    const { split } = String.prototype
    Object.assign(String.prototype, {
      split(this: string, ...rest: unknown[]): string[] {
        if (this.startsWith('怪')) throw new RangeError('Maximum call stack size exceeded')
        return Reflect.apply(split, this, rest)
      },
    })
  })
  await openTab('全部文件')
  await page.locator('.side-panel [aria-label="返回列表"]').click()
  await page.locator('.side-tree ::-p-text(odd.txt)').click()
  await page.waitForSelector('.file-text .plain-text::-p-text(怪)')
  await page.waitForSelector('.composer')
})

/** Returns the colour in the middle of the picture. */
const colour = () =>
  page.$eval('.preview-page img', (picture) => {
    const canvas = document.createElement('canvas').getContext('2d')!
    canvas.drawImage(picture, -picture.naturalWidth / 2, -picture.naturalHeight / 2)
    return [...canvas.getImageData(0, 0, 1, 1).data].slice(0, 3).map((part) => Math.round(part / 16))
  })
const address = () => page.$eval('.preview input', ({ value }) => value)

async function visit(place: string): Promise<void> {
  await page.$eval('.preview input', (field) => field.select())
  await page.keyboard.sendCharacter(place)
  await page.keyboard.press('Enter')
}

test('a web page that the agent has built can be used beside the chat, and is updated after changes', async () => {
  const fill = 'position:fixed;inset:0'
  const first = `<style>body{background:#f00}</style><input autofocus
    oninput="if (value === 'ab茶') document.body.style.background = '#0f0'"><a href="second.html" style="${fill}"></a>`
  models.play([
    { calls: [write('index.html', first), write('second.html', '<body style="background:#00f">')] },
    { text: '网页写好了。', calls: [done] },
    { calls: [{ name: 'file-read', args: { path: 'second.html' } }] },
    { calls: [write('second.html', '<body style="background:#ff0">')] },
    { text: '换了颜色。', calls: [done] },
  ])
  await begin('做一个网页')
  await ended()
  await page.locator('.run-files ::-p-text(index.html)').click()
  await expect.poll(colour).toEqual([16, 0, 0])
  expect(await address()).toBe(join(folder, 'index.html'))

  await page.focus('.preview textarea')
  await page.keyboard.type('ab')
  await page.keyboard.sendCharacter('茶') // as an input method does
  await expect.poll(colour).toEqual([0, 16, 0])

  await page.locator('.preview textarea').click()
  await expect.poll(colour).toEqual([0, 0, 16])
  await expect.poll(address).toBe(join(folder, 'second.html'))
  await say('换个颜色')
  await expect.poll(colour).toEqual([16, 16, 0])
  await ended()
  await page.locator('[aria-label="后退"]:enabled').click()
  await expect.poll(address).toBe(join(folder, 'index.html'))

  await openTab('产物')
  await openTab('预览')
  await expect.poll(colour).toEqual([16, 0, 0])
  expect(await page.$('[aria-label="后退"]:enabled')).toBeNull()
})

test('lists, text fields, file inputs and date pickers work in the previewed page', async () => {
  const paint = 'document.body.style.background'
  writeFileSync(
    join(folder, 'order.html'),
    `<style>* { position: fixed; left: 0; width: 200px; height: 40px }</style>
    <select style="top: 0" onchange="${paint} = value"><option>white<option>red</select>
    <input style="top: 200px" oninput="if (value === '茶') ${paint} = '#0f0'">
    <input style="top: 300px" type="file" onchange="${paint} = files[0].name.slice(0, 4)">
    <input style="top: 400px" type="date" value="2026-05-05" onchange="if (value.endsWith('07')) ${paint} = '#ff0'">`,
  )
  writeFileSync(join(folder, 'blue.txt'), '')
  await visit(join(folder, 'order.html'))
  await expect.poll(colour).toEqual([16, 16, 16])
  const field = (await page.$('.preview textarea'))!
  await field.click({ offset: { x: 50, y: 20 } })
  await expect.poll(colour).toEqual([16, 16, 16])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(colour).toEqual([16, 0, 0])

  await field.click({ offset: { x: 50, y: 220 } })
  await page.keyboard.type('tea')
  await pressKeys(page, 'Control', 'a')
  await page.keyboard.sendCharacter('茶')
  await expect.poll(colour).toEqual([0, 16, 0])

  await field.click({ offset: { x: 50, y: 320 } })
  await choosePlace(page, join(folder, 'blue.txt'))
  await expect.poll(colour).toEqual([0, 0, 16])

  await field.click({ offset: { x: 185, y: 420 } })
  await page.waitForSelector('.preview-page [type="date"]:open')
  for (let day = 5; day < 7; day++) await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await expect.poll(colour).toEqual([16, 16, 0])
})

test('what the user downloads, copies and prints in the previewed page leaves it', async () => {
  const click = (action: string, top: number) =>
    `<button style="position: fixed; left: 0; top: ${top}px; width: 200px; height: 40px" onclick="${action}">x</button>`
  writeFileSync(
    join(folder, 'export.html'),
    `<body style="background: #0f0"><script>const save = (name) => {
      const link = document.createElement('a')
      Object.assign(link, { href: URL.createObjectURL(new Blob(['茶,12'])), download: name }).click()
    }
    save('unasked.csv')
    navigator.clipboard.writeText('unasked').catch(() => {})</script>
    ${click("save('价格.csv')", 0)}${click("navigator.clipboard.writeText('茶 12 元')", 100)}${click('print()', 200)}`,
  )
  await page.browserContext().setPermission('http://quorvel.localhost', {
    permission: { name: 'clipboard-read' },
    state: 'granted',
  })
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText())
  await visit(join(folder, 'export.html'))
  await expect.poll(colour).toEqual([0, 16, 0])
  const field = (await page.$('.preview textarea'))!
  const downloads = join(program.home, 'Downloads')
  for (const name of ['价格.csv', '价格 (2).csv']) {
    await field.click({ offset: { x: 50, y: 20 } })
    await page.waitForSelector(`.preview-notice ::-p-text(${name})`)
    expect(readFileSync(join(downloads, name), 'utf8')).toBe('茶,12')
  }
  expect(readdirSync(downloads)).toHaveLength(2)
  expect(await clipboard()).not.toBe('unasked')
  await field.click({ offset: { x: 50, y: 120 } })
  await expect.poll(clipboard).toBe('茶 12 元')
  await field.click({ offset: { x: 50, y: 220 } })
  await page.waitForSelector('.preview-notice button::-p-text(在外部浏览器中打开)')

  writeFileSync(join(folder, '库存.zip'), 'PK')
  await visit(join(folder, '库存.zip'))
  await page.waitForSelector('.preview-notice ::-p-text(库存.zip)')
  await expect.poll(address).toBe(join(folder, 'export.html'))
})

test('a page in a subfolder still finds its styles after a reload', async () => {
  mkdirSync(join(folder, 'pages'))
  writeFileSync(join(folder, 'blue.css'), 'body { background: #00f }')
  writeFileSync(join(folder, 'pages/about.html'), '<link rel="stylesheet" href="../blue.css">')
  writeFileSync(join(folder, 'start.html'), '<script>location.href = "pages/about.html"</script>')
  await visit(join(folder, 'start.html'))
  await expect.poll(address).toBe(join(folder, 'pages/about.html'))
  writeFileSync(join(folder, 'blue.css'), 'body { background: #0f0 }')
  await page.locator('.preview [aria-label="刷新"]').click()
  await expect.poll(colour).toEqual([0, 16, 0])
})

test('an address that is being typed stays when the page navigates', async () => {
  const script = `const timer = setInterval(async () => {
    if (!(await fetch('go.txt')).ok) return
    clearInterval(timer)
    history.pushState(0, '', 'next.html')
  }, 50)`
  writeFileSync(join(folder, 'waiting.html'), `<script>${script}</script>`)
  await visit(join(folder, 'waiting.html'))
  await openTab('产物')
  await openTab('预览') // there is no previous page to restore
  await page.waitForSelector('.preview-page:not([data-hidden])')
  await page.focus('.preview input')
  await page.keyboard.type('exam')
  writeFileSync(join(folder, 'go.txt'), '')
  await page.waitForSelector('[aria-label="后退"]:enabled')
  expect(await address()).toBe('exam')
})

test('another page can be opened while one hangs', async () => {
  writeFileSync(join(folder, 'endless.html'), '<script>while (true);</script>')
  for (const name of ['endless.html', 'start.html']) {
    await visit(join(folder, name))
    await page.waitForSelector('.preview-page:not([data-hidden])')
  }
  await expect.poll(address).toBe(join(folder, 'pages/about.html'))
  await expect.poll(colour).toEqual([0, 16, 0])
})

test('a page that needs a server explains how to start it', async () => {
  const project = join(folder, 'app')
  mkdirSync(project)
  writeFileSync(join(project, 'package.json'), '{ "scripts": { "dev": "vite" } }')
  writeFileSync(
    join(project, 'index.html'),
    '<div id="root"></div><script type="module" src="/main.tsx"></script>',
  )
  await visit(join(project, 'index.html'))
  await page.waitForSelector('.preview-page [role="alert"] ::-p-text(npm run dev)')
})

test('the previewed page has no access to the bridge, nor to other files', async () => {
  writeFileSync(join(folder, '.env'), 'SECRET=1')
  writeFileSync(join(folder, '..', 'private.txt'), 'private')
  writeFileSync(join(folder, 'own.txt'), 'own')
  const probe = async (report: string) => {
    const reach = (address: string) =>
      fetch(address).then(
        (answer) => String(answer.ok),
        () => 'false',
      )
    const socket = new WebSocket(`ws://quorvel.localhost:${location.port}/bridge`, 'a'.repeat(64))
    const attempts = {
      hostApi: String('hostApi' in window || '__quorvelBridge' in window),
      bridge: await new Promise<string>((answer) => {
        socket.onopen = () => answer('true')
        socket.onerror = () => answer('false')
      }),
      facts: await reach(`http://quorvel.localhost:${location.port}/facts`),
      own: await reach('own.txt'),
      hidden: await reach('.env'),
      above: await reach('/%2e%2e%2fprivate.txt'),
      file: await reach('file:///etc/passwd'),
    }
    await fetch(`${report}?${new URLSearchParams(attempts)}`, { mode: 'no-cors' })
  }
  const report = `http://127.0.0.1:${(outside.address() as AddressInfo).port}/`
  writeFileSync(join(folder, 'probe.html'), `<script>(${probe})(${JSON.stringify(report)})</script>`)
  await visit(join(folder, 'probe.html'))
  expect(await reportedAttempts).toEqual({
    ...{ hostApi: 'false', bridge: 'false', facts: 'false', own: 'true' },
    ...{ hidden: 'false', above: 'false', file: 'false' },
  })
  await visit('file:///etc/passwd')
  await page.waitForSelector('.preview-page [role="alert"]')
})

test('a page outside the folder can run its scripts, but read no other files', async () => {
  const downloads = join(folder, '..', '下载')
  mkdirSync(downloads)
  const paint = `fetch('keys.csv').then(({ ok }) => (document.body.style.background = ok ? '#f00' : '#0f0'))`
  const files = {
    'recipe.html': '<!doctype html><body><script src="paint.js"></script>',
    'paint.js': paint,
    'keys.csv': 'a',
  }
  for (const [name, text] of Object.entries(files)) writeFileSync(join(downloads, name), text)
  await visit(join(downloads, 'recipe.html'))
  await expect.poll(colour).toEqual([0, 16, 0])
})

test.skipIf(process.platform === 'win32')(
  'the page of a running server opens automatically, can show prompts, and is restored with its conversation',
  async () => {
    const ask = "document.body.style.background = prompt('什么颜色？', '#0f0')"
    const html = `<!doctype html><body style="height:100vh;background:#f00" onclick="${ask}">`
    const script = `const server = require('node:http').createServer((_, response) => {
      response.setHeader('content-type', 'text/html').end(${JSON.stringify(html)})
    }).listen(0, () => console.log(server.address().port))`
    const server = spawn(process.execPath, ['-e', script], { cwd: folder })
    const port = await new Promise((resolve) => server.stdout.once('data', resolve))
    const served = `http://localhost:${String(port).trim()}/`
    models.play([{ text: '开着。' }, { text: '没有。' }])
    await begin('服务器开着吗')
    await ended()
    await openTab('预览')
    await expect.poll(address).toBe(served)
    await expect.poll(colour).toEqual([16, 0, 0])
    await page.locator('.preview textarea').click()
    await page.locator('.host-dialog .primary').click()
    await expect.poll(colour).toEqual([0, 16, 0])

    const other = join(folder, 'other')
    mkdirSync(other)
    await newChat({ path: other, name: 'other' })
    await say('这里有网页吗')
    await ended()
    expect(await address()).toBe('')
    await page.locator('.sidebar ::-p-text(服务器开着吗)').click()
    await expect.poll(address).toBe(served)
    await expect.poll(colour).toEqual([16, 0, 0])
    server.kill()
  },
)

test('a new user sees none of the previous user’s open pages', async () => {
  if (!(await page.$('.side-panel'))) await page.locator('[aria-label="打开详情面板"]').click()
  await signOut(page)
  await register(page, 'somebody')
  await page.waitForSelector('.composer')
  expect(await page.$('.side-panel')).toBeNull()
})
