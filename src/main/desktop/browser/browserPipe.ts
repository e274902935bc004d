import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'
import { spawn, type ChildProcess } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { environmentFor } from '../../base/processes/environmentFor'

type Commands = ProtocolMapping.Commands
type ProtocolEvents = ProtocolMapping.Events
type Parameters<Name extends keyof Commands> = Commands[Name]['paramsType'][0]
type Listener = (value: never) => void

interface WaitingCall {
  sessionId?: string
  resolve(value: never): void
  reject(error: Error): void
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/** A connection to one page or worker of the browser, or to the browser itself. */
export interface PipeSession {
  send<Name extends keyof Commands>(
    method: Name,
    params?: Parameters<Name>,
  ): Promise<Commands[Name]['returnType']>
  on<Name extends keyof ProtocolEvents>(event: Name, listener: (value: ProtocolEvents[Name][0]) => void): void
}

/** Speaks the browser's debugging protocol over a pipe, which no other program can access. */
export class BrowserPipe implements PipeSession {
  private nextId = 1
  private readonly waiting = new Map<number, WaitingCall>()
  /** The listeners by session and event. The session of the browser itself is `undefined`. */
  private readonly listeners = new Map<string | undefined, Map<string, Listener[]>>()
  private readonly toBrowser: Writable
  private unread: Buffer[] = []
  readonly ended: Promise<void>

  private constructor(private readonly process: ChildProcess) {
    this.toBrowser = process.stdio[3] as Writable
    const fromBrowser = process.stdio[4] as Readable
    fromBrowser.on('data', (piece: Buffer) => this.read(piece))
    this.toBrowser.on('error', () => {}) // the browser has ended, which `ended` reports
    this.ended = new Promise((resolve) => {
      process.once('error', () => resolve())
      process.once('exit', () => resolve())
    })
    void this.ended.then(() => this.rejectCalls('浏览器已关闭'))
    this.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.listeners.delete(sessionId)
      this.rejectCalls('页面已关闭', sessionId)
    })
  }

  static start(program: string, args: string[], env = environmentFor('helper')): BrowserPipe {
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] as const
    // Edge on Windows may start itself again with other compatibility settings, but without the pipe.
    const own = ['--remote-debugging-pipe', '--edge-skip-compat-layer-relaunch']
    return new BrowserPipe(spawn(program, [...own, ...args], { stdio: [...stdio], env }))
  }

  send<Name extends keyof Commands>(method: Name, params?: Parameters<Name>) {
    return this.call(method, params)
  }

  on<Name extends keyof ProtocolEvents>(
    event: Name,
    listener: (value: ProtocolEvents[Name][0]) => void,
  ): void {
    this.listen(undefined, event, listener)
  }

  async attach(targetId: string): Promise<PipeSession> {
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true })
    return {
      send: (method, params) => this.call(method, params, sessionId),
      on: (event, listener) => this.listen(sessionId, event, listener),
    }
  }

  /** Asks the browser to end, and kills it if it doesn't. */
  async close(): Promise<void> {
    this.send('Browser.close').catch(() => {}) // it ends without a reply
    const timer = setTimeout(() => this.process.kill('SIGKILL'), 2000)
    await this.ended
    clearTimeout(timer)
  }

  private call<Name extends keyof Commands>(
    method: Name,
    params?: Parameters<Name>,
    sessionId?: string,
  ): Promise<Commands[Name]['returnType']> {
    const id = this.nextId++
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { sessionId, resolve, reject })
      this.toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  private listen(sessionId: string | undefined, event: string, listener: Listener): void {
    const ofSession = this.listeners.get(sessionId) ?? new Map<string, Listener[]>()
    this.listeners.set(sessionId, ofSession)
    ofSession.set(event, [...(ofSession.get(event) ?? []), listener])
  }

  private read(piece: Buffer): void {
    let start = 0
    for (let end = piece.indexOf(0); end >= 0; end = piece.indexOf(0, start)) {
      this.unread.push(piece.subarray(start, end))
      const text = Buffer.concat(this.unread).toString('utf8')
      this.unread = []
      start = end + 1
      this.receive(JSON.parse(text) as Message)
    }
    if (start < piece.length) this.unread.push(piece.subarray(start))
  }

  private receive({ id, method, params, result, error, sessionId }: Message): void {
    if (id === undefined) {
      const listeners = this.listeners.get(sessionId)?.get(String(method))
      for (const listener of listeners ?? []) listener(params as never)
      return
    }
    const call = this.waiting.get(id)
    this.waiting.delete(id)
    if (error) call?.reject(new Error(error.message))
    else call?.resolve(result as never)
  }

  /** Rejects the unanswered calls of a session, or all of them. */
  private rejectCalls(reason: string, sessionId?: string): void {
    for (const [id, call] of this.waiting) {
      if (sessionId && call.sessionId !== sessionId) continue
      this.waiting.delete(id)
      call.reject(new Error(reason))
    }
  }
}
