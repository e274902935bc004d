/*
 * Starts the program and a bare browser in turn and compares the medians of their start times.
 * Both keep their profiles in one home folder, and an unmeasured start of each creates them
 * beforehand. A start time is the difference between this process's clock and a time since the
 * epoch reported by the page, so both must run on the same machine.
 */
import { spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { connect, type Page } from 'puppeteer-core'
import { findBrowser } from '../../src/main/desktop/browser/browser'
import { Program, removeFolder } from '../program'
import { register } from '../user'
import { median, report } from './figures'

const runs = 5

/** Measures the time until a signed-in user can type, compared with the same browser with an empty page. */
export async function measureWindow(): Promise<boolean> {
  const first = await Program.start() // creates the profile, which later starts reuse
  await register(first.page)
  await first.quit()
  const { home } = first
  // The result is dropped. This start only creates the empty page's profile.
  await emptyPageStart(home)
  const program: number[] = []
  const empty: number[] = []
  for (let run = 0; run < runs; run++) {
    // Each run types its own digit, so text left in the composer by an earlier run can't end the
    // wait.
    program.push(await programStart(home, String(run)))
    empty.push(await emptyPageStart(home))
  }
  await removeFolder(home)
  console.log(`从启动到可以输入 ${median(program)} ms，同一浏览器的空白页 ${median(empty)} ms`)
  return report('打开窗口用时之比', median(program) / median(empty), 2.5, '倍')
}

/** Returns the milliseconds from the start to the first frame that shows a letter typed into the composer. */
async function programStart(home: string, letter: string): Promise<number> {
  const start = Date.now()
  const program = await Program.start({ home })
  const written = await program.page.waitForFunction(
    (letter) => {
      // Runs in every frame. The first one with a composer inserts the letter, and a later one
      // that finds it returns the time. If the value is lost in between, the letter is inserted
      // again.
      const composer = document.querySelector<HTMLTextAreaElement>('.composer textarea')
      if (!composer) return undefined
      if (composer.value.endsWith(letter)) return performance.timeOrigin + performance.now()
      composer.focus()
      document.execCommand('insertText', false, letter)
      return undefined
    },
    { polling: 'raf' },
    letter,
  )
  const ready = Number(await written.jsonValue())
  await program.quit()
  return Math.round(ready - start)
}

async function emptyPageStart(home: string): Promise<number> {
  const profile = join(home, 'empty')
  const portFile = join(profile, 'DevToolsActivePort')
  // A file left by the previous run would end the wait below at once, with an old port.
  rmSync(portFile, { force: true })
  const start = Date.now()
  const page = 'data:text/html,<title>empty</title>'
  // Port 0 lets the browser choose a free port, which it writes to the file in its profile.
  const browser = spawn(findBrowser() ?? '', [
    `--user-data-dir=${profile}`,
    `--app=${page}`,
    '--headless=new',
    '--remote-debugging-port=0',
    '--no-first-run',
    '--disable-gpu',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ])
  // The file can exist before it is filled. A line break shows that the first line, the port, is
  // complete.
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) await wait(10)
  const port = readFileSync(portFile, 'utf8').split('\n')[0]
  const client = await connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null })
  const target = await client.waitForTarget((target) => target.url().startsWith('data:'))
  const ready = await loadTime((await target.page())!)
  await client.close()
  // The next run uses the same profile, so this one must have exited. The check comes first
  // because a past exit event wouldn't fire again.
  if (browser.exitCode === null) await new Promise((ended) => browser.once('exit', ended))
  return Math.round(ready - start)
}

/** Waits for the page's load event, because the initial empty document may still be there. */
async function loadTime(page: Page): Promise<number> {
  for (;;) {
    // The value is 0 until the load event has ended. The call can also fail while the document is
    // being replaced, which counts as not loaded yet.
    const time = await page.evaluate(() => performance.timing.loadEventEnd).catch(() => 0)
    if (time > 0) return time
    await wait(5)
  }
}
