import { setTimeout as wait } from 'node:timers/promises'
import { findOwnAddress } from './probes/findAddress'
import { extractServerUrl } from './probes/serverOutput'

const quietMs = 10_000
/** After it has told an address. */
const quietAfterAddressMs = 2000
const keptOutput = 8192
/** Tests and builds start servers too, and work on in silence. */
const worksInSilence = /(?:\b(?:test|spec|e2e|bench|build)|playwright|cypress|jest)[^;&|\n]*$/i

/** Finds out whether a command that doesn't end is a server: it answers, and has nothing more to say. */
export class ServerWatch {
  /** The command's process group, once it runs. */
  group: number | undefined
  private output = ''
  private lastOutput = Date.now()
  private readonly over = new AbortController()

  /** Without `quiet`, the silence that shows a server depends on what it has said. */
  constructor(
    private readonly command: string,
    private readonly quiet?: number,
  ) {}

  read(text: string): void {
    this.output = (this.output + text).slice(-keptOutput)
    this.lastOutput = Date.now()
  }

  /** Answers with its address when it is one. */
  async untilServes(group: number): Promise<string> {
    this.group = group
    if (this.quiet === undefined && worksInSilence.test(this.command)) return new Promise(() => {})
    for (let pause = 500; ;) {
      await wait(pause, undefined, { signal: this.over.signal })
      const usual = extractServerUrl(this.output, []) ? quietAfterAddressMs : quietMs
      if (Date.now() - this.lastOutput < (this.quiet ?? usual)) continue
      const address = await findOwnAddress(group, [])
      if (address) return address
      pause = Math.min(pause * 2, 30_000)
    }
  }

  /** The first address at which something that the command has left in the background answers. */
  async findBackgroundServer(): Promise<string | undefined> {
    for (let looks = 0; looks < 5; looks++) {
      await wait(300)
      const address = await findOwnAddress(this.group, [])
      if (address) return address
    }
    return undefined
  }

  end(): void {
    this.over.abort()
  }
}
