import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { connect, type Browser, type Page } from 'puppeteer-core'

const main = resolve('out/main/index.js')
const running = new Set<ChildProcess>()

interface ProgramOptions {
  /** The home folder of an earlier start, to continue with its data. */
  home?: string
  environment?: Record<string, string>
}

/** The real program with its own home folder and a headless window. */
export class Program {
  private constructor(
    readonly home: string,
    readonly page: Page,
    private readonly process: ChildProcess,
    /** Returns everything that the program has printed. */
    readonly output: () => string,
  ) {}

  static async start({ home = mkdtempSync(join(tmpdir(), 'quorvel-')), environment }: ProgramOptions = {}) {
    const portFile = join(home, 'data/browser/DevToolsActivePort')
    rmSync(portFile, { force: true })
    const { child, output } = launch(home, environment)
    try {
      const page = await programPage(await connectTo(portFile, child))
      return new Program(home, page, child, output)
    } catch (error) {
      child.kill('SIGKILL')
      throw new Error(`The program did not open its window.\n${output()}`, { cause: error })
    }
  }

  /** Saves a screenshot of the window, for inspection. */
  async screenshot(path: string): Promise<void> {
    await this.page.screenshot({ path })
  }

  /** Kills the program and deletes its home folder. */
  async discard(): Promise<void> {
    await this.kill()
    await removeFolder(this.home)
  }

  /** Ends the program normally, as closing the last window does, and waits for its end. */
  async quit(): Promise<void> {
    await this.end('SIGTERM')
  }

  /** Ends the program without warning, as a power failure does. */
  async kill(): Promise<void> {
    await this.end('SIGKILL')
  }

  /** Waits until the program has ended on its own. */
  async ended(): Promise<void> {
    if (this.process.exitCode !== null || this.process.signalCode !== null) return
    await new Promise((done) => this.process.once('exit', done))
  }

  private async end(signal: NodeJS.Signals): Promise<void> {
    this.process.kill(signal)
    await this.ended()
  }
}

/** Deletes a folder, with retries, because the browser of a killed program may write to it for a while. */
export async function removeFolder(path: string): Promise<void> {
  for (let tries = 0; tries < 50 && existsSync(path); tries++) {
    try {
      rmSync(path, { recursive: true, force: true })
    } catch {
      // try again below
    }
    await wait(200)
  }
}

/** Starts the program again in the same home folder. The second instance exits on its own. */
export async function startAgain(home: string): Promise<{ exitCode: number | null; output: string }> {
  const { child, output } = launch(home)
  const exitCode = await new Promise<number | null>((ended) => child.once('exit', ended))
  return { exitCode, output: output() }
}

export function launch(home: string, environment?: Record<string, string>) {
  const child = spawn(process.execPath, [main], {
    env: {
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      DBUS_SESSION_BUS_ADDRESS: '',
      QUORVEL_USER_DATA: join(home, 'data'),
      QUORVEL_BROWSER_ARGS: '--headless=new --remote-debugging-port=0 --disable-gpu --disable-quic',
      NODE_EXTRA_CA_CERTS: undefined, // loading the certificates would delay each start of Node by 65 ms
      ...environment,
    },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'], // the program ends when the IPC channel closes, as after an aborted test
  })
  running.add(child)
  child.once('exit', () => running.delete(child))
  let text = ''
  for (const stream of [child.stdout!, child.stderr!])
    stream.setEncoding('utf8').on('data', (piece: string) => (text += piece))
  return { child, output: () => text }
}

/** Kills all programs that were started here and are still running. */
export function killPrograms(): void {
  for (const child of running) child.kill('SIGKILL')
}

async function connectTo(portFile: string, child: ChildProcess): Promise<Browser> {
  for (let tries = 0; tries < 300 && child.exitCode === null; tries++) {
    const port = existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n')[0] : ''
    // Without these reports about the page's network requests, tests run faster.
    if (port)
      return connect({
        browserURL: `http://127.0.0.1:${port}`,
        defaultViewport: null,
        networkEnabled: false,
        protocolTimeout: 60_000,
      })
    await wait(50)
  }
  throw new Error('no debugging port')
}

async function programPage(browser: Browser): Promise<Page> {
  const target = await browser.waitForTarget((target) => target.url().startsWith('http://quorvel.localhost'))
  const page = await target.page()
  if (!page) throw new Error('no page')
  await page.waitForSelector('#root > *', { timeout: 15_000 })
  return page
}
