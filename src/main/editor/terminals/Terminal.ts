import type { IPty } from '@lydell/node-pty'
import { killProcessTree } from '../../base/processes/processTree'
import { recordEnded, recordRunning } from '../../base/processes/runningNotes'
import { FlowControl } from '../FlowControl'

/** Output within this time is sent to the page as one message. */
const collectMs = 5

interface TerminalEvents {
  onData(data: string): void
  onExit(exitCode: number): void
}

/** A shell in a pseudo-terminal. It is paused while the page needs time to draw its output. */
export class Terminal {
  private readonly flow: FlowControl
  private output = ''

  constructor(
    private readonly pty: IPty,
    private readonly events: TerminalEvents,
  ) {
    this.flow = new FlowControl(pty)
    pty.onData((data) => {
      if (!this.output) setTimeout(() => this.flush(), collectMs)
      this.output += data
      this.flow.sent(data.length)
    })
    recordRunning(pty.pid)
    pty.onExit(({ exitCode }) => {
      recordEnded(pty.pid)
      this.flush()
      events.onExit(exitCode)
    })
  }

  get pid(): number {
    return this.pty.pid
  }

  write(data: string): void {
    this.pty.write(data)
  }

  resize(cols: number, rows: number): void {
    this.pty.resize(cols, rows)
  }

  drawn(length: number): void {
    this.flow.drawn(length)
  }

  /** Sends a hang-up signal, as when a terminal window is closed, and then ends what ignores it. */
  async end(): Promise<void> {
    try {
      this.pty.kill()
    } catch {
      // it has already ended
    }
    await killProcessTree(this.pid)
  }

  private flush(): void {
    if (this.output) this.events.onData(this.output)
    this.output = ''
  }
}
