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

/** Enough to return the output if the command turns out not to be a server. */
const maxOutputLength = 100_000
const maxLogBytes = 10_000_000

/** The process of a command that keeps running, with all its child processes. */
export class ServerProcess {
  /** Resolves when all processes have ended, because `npm run dev &` outlives its shell. */
  readonly ended: Promise<ServerEnd>
  hasEnded = false
  onText: () => void = () => {}
  private readonly child: ChildProcess
  private readonly log: WriteStream | undefined
  private buffer = ''
  private isWatched = true

  constructor(command: string, options: RunInFolder) {
    this.log = openLog(command)
    // Without this setting, Python buffers its output if that isn't a terminal.
    this.child = startCommand(command, { ...options, env: { PYTHONUNBUFFERED: '1', ...options.env } })
    for (const from of ['stdout', 'stderr'] as const)
      this.child[from]?.setEncoding('utf8').on('data', (text: string) => {
        if (!this.isWatched) return
        this.read(text)
        options.onOutput?.(text, from)
      })
    this.ended = this.watchEnd().finally(() => {
      this.hasEnded = true
      this.stopRecording()
    })
  }

  /** The id of the process group. */
  get pid(): number | undefined {
    return this.child.pid
  }

  /** The latest output, without colour codes. */
  get output(): string {
    return cleanTerminalOutput(this.buffer)
  }

  /** Stops recording the output. It is still read, because a server blocks if its output isn't read. */
  stopRecording(): void {
    this.isWatched = false
    this.log?.end()
  }

  async stop(): Promise<void> {
    if (!this.hasEnded) await killProcessTree(this.pid)
  }

  private read(text: string): void {
    if (this.log && this.log.bytesWritten < maxLogBytes) this.log.write(text)
    this.buffer = (this.buffer + text).slice(-maxOutputLength)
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
    // The last output may arrive later. A detached process could keep the pipe open, so the wait is limited.
    await Promise.race([isRead, wait(1000)])
    return end
  }
}

function openLog(command: string): WriteStream | undefined {
  try {
    const name = command.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 40)
    const file = join(privateTempFolder('dev-server'), `${name}-${Date.now()}.log`)
    // Commands can write to this folder, so a link could already be there.
    return createWriteStream(file, { flags: 'ax' }).on('error', () => {}) // the log file isn't essential
  } catch {
    return undefined
  }
}
