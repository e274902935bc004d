import { setTimeout as wait } from 'node:timers/promises'
import { onlyHandlesFiles } from '../effects/callEffects'
import { readCommands } from '../reading/readCommands'
import { commandLine } from '../reading/words/ShellCommand'
import { findOwnAddress } from './probes/findAddress'
import { extractServerUrl } from './probes/serverOutput'

const quietMs = 10_000
/** Applies after the output has contained an address. */
const quietAfterAddressMs = 2000
const maxOutputLength = 8192
/** Commands such as tests and builds, which also start servers but keep working without output. */
const quietCommands = /(?:\b|vi|py)test|\b(?:spec|e2e|bench|build)|playwright|cypress|jest|mocha|jasmine/i

/**
 * Whether the last program of a command line is a test or a build. What only reads or writes files, such as the `tail`
 * of `npm test | tail`, doesn't count.
 */
export function endsInQuietCommand(line: string): boolean {
  const last = readCommands(line, '').findLast((command) => !onlyHandlesFiles(command))
  return last !== undefined && quietCommands.test(commandLine(last))
}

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
    if (this.quiet === undefined && endsInQuietCommand(this.command)) return new Promise(() => {})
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
