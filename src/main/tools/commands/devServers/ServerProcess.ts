import type { ChildProcess } from 'node:child_process'
import { createWriteStream, type WriteStream } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { killProcessTree } from '../../../base/processes/processTree'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { startCommand } from '../launch/launchCommand'
import { cleanTerminalOutput } from '../launch/cleanTerminalOutput'
import type { RunInFolder } from '../types'
import { untilGroupEnds } from './processGroup'

export type ServerEnd = { exitCode: number | null } | { error: Error }

/** What turns out to be no server is answered with its output. */
const keptOutput = 100_000
const longestLog = 10_000_000

/** A command that goes on running, with all that it started. */
export class ServerProcess {
  /** Settles when nothing of it runs any more: `npm run dev &` outlives its shell. */
  readonly ended: Promise<ServerEnd>
  hasEnded = false
  onText: () => void = () => {}
  private readonly child: ChildProcess
  private readonly log: WriteStream | undefined
  private buffer = ''
  private isWatched = true

  constructor(command: string, options: RunInFolder) {
    this.log = openLog(command)
    // Python tells a pipe nothing until it has told a lot.
    this.child = startCommand(command, { ...options, env: { PYTHONUNBUFFERED: '1', ...options.env } })
    for (const from of ['stdout', 'stderr'] as const)
      this.child[from]?.setEncoding('utf8').on('data', (text: string) => {
        if (!this.isWatched) return
        this.read(text)
        options.onOutput?.(text, from)
      })
    this.ended = this.watchEnd().finally(() => {
      this.hasEnded = true
      this.forgetOutput()
    })
  }

  /** The id of its process group. */
  get pid(): number | undefined {
    return this.child.pid
  }

  /** The last it has printed, without colours. */
  get output(): string {
    return cleanTerminalOutput(this.buffer)
  }

  /** Its output is read on and dropped: a server whose output nobody takes stalls or dies. */
  forgetOutput(): void {
    this.isWatched = false
    this.log?.end()
  }

  async stop(): Promise<void> {
    if (!this.hasEnded) await killProcessTree(this.pid)
  }

  private read(text: string): void {
    if (this.log && this.log.bytesWritten < longestLog) this.log.write(text)
    this.buffer = (this.buffer + text).slice(-keptOutput)
    this.onText()
  }

  private async watchEnd(): Promise<ServerEnd> {
    const { pid } = this.child
    const isRead = new Promise((resolve) => this.child.once('close', resolve))
    const end = await new Promise<ServerEnd>((resolve) => {
      this.child.once('error', (error) => resolve({ error }))
      this.child.once('exit', (exitCode) => resolve({ exitCode }))
    })
    if (pid === undefined) return end
    await untilGroupEnds(pid)
    // The last it has printed may still be on its way; what left the group may keep its output open.
    await Promise.race([isRead, wait(1000)])
    return end
  }
}

function openLog(command: string): WriteStream | undefined {
  try {
    const name = command.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 40)
    const file = join(privateTempFolder('dev-server'), `${name}-${Date.now()}.log`)
    return createWriteStream(file, { flags: 'a' }).on('error', () => {}) // the start doesn't depend on it
  } catch {
    return undefined
  }
}
