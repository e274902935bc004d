/*
 * Runs from top to bottom as a script: it prepares Wine, then either runs the script named in the
 * arguments and exits, or starts the program and plays a fixed list of model turns through a real
 * browser. The content of a sample folder is recorded before the program starts and compared after
 * the undo. The functions at the end share the folder, the log and the model service with the main
 * part, and the undo needs the file changes that the task has left on the page.
 */
import { spawn, spawnSync } from 'node:child_process'
import { mkdirSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { launch, type Page } from 'puppeteer-core'
import { ModelService, type Turn } from '../modelService'
import { connectModel } from '../user'

/**
 * `npm run wine` installs, builds and starts the committed source on Windows' own Node in Wine, has a scripted model
 * change, run and make something in a folder with a Chinese name, and undoes it.
 * `npm run wine -- node_modules/vitest/vitest.mjs run src/main/base` runs another script there instead.
 */
const place = join(tmpdir(), 'quorvel-wine')
/**
 * Drive C: of the Wine prefix as Linux sees it, so this script can write and read directly the
 * files that the program reaches through C:\ paths.
 */
const disk = join(place, 'prefix/drive_c')
const log = join(place, 'program.log')
const environment = {
  ...process.env,
  NODE_ENV: undefined, // "production" since the build of this script
  WINEPREFIX: join(place, 'prefix'),
  WINEDEBUG: '-all',
  LC_ALL: 'zh_CN.UTF-8', // so Wine uses code page 936
  NODE_SKIP_PLATFORM_CHECK: '1',
}
/**
 * The working directory is a Linux path because Linux starts the process, while the variables hold
 * Windows paths because the Node inside Wine reads them. NODE_OPTIONS is inherited, so Node
 * processes started with this environment load wine.cjs first as well.
 */
const inWine = {
  cwd: join(disk, 'src/quorvel'),
  env: {
    ...environment,
    NODE_OPTIONS: '--require C:/src/wine.cjs',
    NODE_EXTRA_CA_CERTS: 'C:\\src\\ca.crt',
    QUORVEL_USER_DATA: 'C:\\data',
    QUORVEL_BROWSER: 'C:\\windows\\system32\\hostname.exe', // no browser runs in Wine, so the address is printed
  },
}
const node = join(disk, 'Program Files/nodejs/node.exe')

mkdirSync(place, { recursive: true })
const prepare = ['-e', resolve('test/wine/prepare.sh'), resolve('.')]
const { status } = spawnSync('sh', prepare, { cwd: place, env: environment, stdio: 'inherit' })
// The status is null if the shell could not be started, which also counts as not ready.
if (status !== 0)
  throw new Error('Wine is not ready. It needs wine, gcc-mingw-w64-x86-64 and the locale zh_CN.UTF-8.')
const [script, ...args] = process.argv.slice(2)
if (script) {
  const makeReady = "import('./scripts/ready.js').then((it) => it.makeReady({ forDevelopment: true }))"
  const run = (words: string[]) => spawnSync('wine', [node, ...words], { ...inWine, stdio: 'inherit' }).status
  // Status 0 is falsy, so the chosen script runs only after the preparation succeeded; a status
  // such as 3 from the preparation becomes the exit code at once. Exiting here keeps the rest of
  // the file from running.
  process.exit(run(['-e', makeReady]) || run([script, ...args]) || 0)
}

const folder = join(disk, '工作 区/网店')
/**
 * Some files end their lines with \r\n, so the comparison after the undo also notices changed line
 * endings.
 */
const files: Record<string, string> = {
  '首页.html': '<h1>茶叶店</h1>\r\n<p>欢迎</p>\r\n',
  '旧稿.md': '旧的\r\n',
  '图片/a.txt': 'a\r\n',
  'package.json': '{ "scripts": { "test": "node test.js" } }\n',
  'test.js':
    "if (!require('fs').readFileSync('首页.html', 'utf8').includes('欢迎光临')) throw new Error('没有问候')\n",
  'server.js': `require('http').createServer((_, r) => r.end('ok')).listen(0, '127.0.0.1', function () { console.log('http://127.0.0.1:' + this.address().port) })\n`,
}
const call = (name: string, args: Record<string, unknown>): Turn => ({ calls: [{ name, args }] })
/**
 * The order matters. The third turn leaves the shell in 资料, the fourth prints that directory, and
 * the fifth finds 图片 only if its "cd .." starts from there. The sixth deletes a file that existed
 * before together with the one made in the first turn, so the undo has to bring back just one of
 * them.
 */
const turns: Turn[] = [
  call('file-write', { path: 'C:\\工作 区\\网店\\关于 我们.md', content: '# 关于我们\n' }),
  call('replace-in-file', { filePath: '首页.html', oldString: '欢迎', newString: '欢迎光临' }),
  call('shell-exec', { command: 'mkdir 资料\ncd 资料\necho 你好> 记录.txt' }),
  call('shell-exec', { command: 'cd & dir /b' }),
  call('shell-exec', { command: 'cd .. & move 图片 照片 & node -p "1 + 1"' }),
  call('shell-exec', { command: 'del *.md' }),
  call('shell-exec', { command: 'node server.js' }),
  { text: '都做完了。', calls: [{ name: 'task_complete', args: {} }] },
]

// Also removes the program's data of an earlier run, because the task begins by registering a new
// user.
for (const old of [folder, join(disk, 'data')]) rmSync(old, { recursive: true, force: true })
for (const [name, text] of Object.entries(files)) {
  mkdirSync(dirname(join(folder, name)), { recursive: true })
  writeFileSync(join(folder, name), text)
}
const before = contents()
const models = await ModelService.start()
/**
 * Opening with "w" empties the log, so an address printed in an earlier run cannot be taken for
 * the new one.
 */
const output = openSync(log, 'w')
const program = spawn('wine', [node, 'scripts/start.js'], {
  ...inWine,
  env: { ...inWine.env, ...models.environment },
  stdio: ['ignore', output, output], // Wine can't use the pipes of this process
})
const browser = await launch({
  executablePath: '/usr/bin/chromium',
  args: ['--no-sandbox'],
  defaultViewport: null,
})
try {
  const [page] = await browser.pages()
  page!.setDefaultTimeout(90_000)
  await page!.goto(await addressOfProgram())
  await playTask(page!)
  console.log('The task has left:', contents())
  await undo(page!)
  if (JSON.stringify(contents()) !== JSON.stringify(before)) throw new Error('Not everything was undone.')
  console.log('Everything was undone.')
} finally {
  await browser.close()
  program.kill()
  await models.stop()
}

/**
 * Lists path and text of each file, except those in folders whose name begins with a dot. Paths
 * are relative to the sample folder, such as 图片/a.txt, and sorted, so two results can be compared
 * as JSON.
 */
function contents(): [name: string, text: string][] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.includes('/.'))
    .map(({ parentPath, name }) => join(parentPath, name))
    .toSorted()
    .map((path) => [path.slice(folder.length + 1), readFileSync(path, 'utf8')])
}

/**
 * Reads the log every half second until an address appears. If the program ends first, the log
 * becomes the error message, as it is the only place that holds the program's output.
 */
async function addressOfProgram(): Promise<string> {
  for (;;) {
    const address = /http:\S+/.exec(readFileSync(log, 'utf8'))?.[0]
    if (address) return address
    if (program.exitCode !== null) throw new Error(readFileSync(log, 'utf8'))
    await wait(500)
  }
}

async function playTask(page: Page): Promise<void> {
  await page.locator('[autocomplete="new-password"]').fill('correct horse')
  await page.locator('[autocomplete="username"]').fill('tester')
  await page.locator('.login-submit').click()
  await page.waitForSelector('.app-container')
  await connectModel(page)
  await page.evaluate(() => {
    // The page gets the folder as its Windows path; it is the same folder that this script filled
    // through the Linux path.
    const detail = { path: 'C:\\工作 区\\网店', name: '网店' }
    document.dispatchEvent(new CustomEvent('menu:file:new-chat', { detail }))
  })
  models.play(turns)
  await page.locator('.composer textarea').fill('整理网店')
  await page.keyboard.press('Enter')
  // Both conditions are needed: after the last of the eight requests the answer may still be
  // running, which the stop button shows. Until then, questions for permission are accepted as
  // they appear, since an unanswered one would hold up the task.
  while (models.asked.length < turns.length || (await page.$('.composer-stop'))) {
    const question = await page.$('.chat ::-p-text(允许执行)')
    await question?.click().catch(() => {}) // it may just have been answered
    await wait(300)
  }
  for (const { role, content } of models.asked.at(-1)!.body.messages)
    if (role === 'tool') console.log(JSON.stringify(content))
  console.log(await page.$eval('.chat', (chat) => (chat as HTMLElement).innerText))
}

/** Undoes the change of each file. */
async function undo(page: Page): Promise<void> {
  await page.locator('.file-changes ::-p-text(查看与撤销)').click()
  const button = '.file-changes [aria-label^="撤销"]'
  // Without this wait the loop could find no button yet and end with nothing undone.
  await page.waitForSelector(button)
  while (await page.$(button)) {
    await page.locator(button).click()
    // Gives the list time to drop the button of the undone file before the loop looks again.
    await wait(1000)
  }
}
