import { setTimeout as wait } from 'node:timers/promises'
import { findOwnAddress } from './probes/findAddress'
import { extractServerUrl } from './probes/serverOutput'

const quietMs = 10_000
/** Applies after the output has contained an address. */
const quietAfterAddressMs = 2000
const maxOutputLength = 8192
/** Commands such as tests and builds, which also start servers but keep working without output. */
const quietCommands = /(?:\b(?:test|spec|e2e|bench|build)|playwright|cypress|jest)[^;&|\n]*$/i

/** Detects whether a running command is a server: it accepts requests and prints nothing new. */
export class ServerWatch {
  /** The id of the command's process group, once it is running. */
  group: number | undefined
  private output = ''
  private lastOutput = Date.now()
  private readonly abortController = new AbortController()

  /**
   * `quiet` is the time without output after which the command can be a server. By default it depends on the output.
   */
  constructor(
    private readonly command: string,
    private readonly quiet?: number,
  ) {}

  read(text: string): void {
    this.output = (this.output + text).slice(-maxOutputLength)
    this.lastOutput = Date.now()
  }

  /** Resolves to the server's address. Never resolves if the command isn't a server. */
  async untilServes(group: number): Promise<string> {
    this.group = group
    if (this.quiet === undefined && quietCommands.test(this.command)) return new Promise(() => {})
    for (let pause = 500; ;) {
      await wait(pause, undefined, { signal: this.abortController.signal })
      const usual = extractServerUrl(this.output, []) ? quietAfterAddressMs : quietMs
      if (Date.now() - this.lastOutput < (this.quiet ?? usual)) continue
      const address = await findOwnAddress(group, [])
      if (address) return address
      pause = Math.min(pause * 2, 30_000)
    }
  }

  /** Returns the address of a server that the command has started in the background. */
  async findBackgroundServer(): Promise<string | undefined> {
    for (let looks = 0; looks < 5; looks++) {
      await wait(300)
      const address = await findOwnAddress(this.group, [])
      if (address) return address
    }
    return undefined
  }

  end(): void {
    this.abortController.abort()
  }
}
