import type { IPty } from '@lydell/node-pty'
import { killProcessTree } from '../../base/processes/processTree'
import { noteEnded, noteRunning } from '../../base/processes/runningNotes'
import { FlowControl } from '../FlowControl'

/** What a program prints in small pieces within this time is one message to the page. */
const gatherMs = 5

interface TerminalEvents {
  onData(data: string): void
  onExit(exitCode: number): void
}

/** A shell in a pseudo-terminal. It pauses while the page is behind with drawing. */
export class Terminal {
  private readonly flow: FlowControl
  private gathered = ''

  constructor(
    private readonly pty: IPty,
    private readonly events: TerminalEvents,
  ) {
    this.flow = new FlowControl(pty)
    pty.onData((data) => {
      if (!this.gathered) setTimeout(() => this.tell(), gatherMs)
      this.gathered += data
      this.flow.sent(data.length)
    })
    noteRunning(pty.pid)
    pty.onExit(({ exitCode }) => {
      noteEnded(pty.pid)
      this.tell()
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

  /** Hangs up, as the closing of a terminal's window does, and ends what doesn't listen. */
  async end(): Promise<void> {
    try {
      this.pty.kill()
    } catch {
      // it has just ended
    }
    await killProcessTree(this.pid)
  }

  private tell(): void {
    if (this.gathered) this.events.onData(this.gathered)
    this.gathered = ''
  }
}
