import { decodeFrame, encodeFrame, openedElsewhere, type ToMain, type ToPage } from '../shared/wireCodec'
import type { Channel } from './hostApi'

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

export interface ConnectionEvents {
  onOpen(): void
  /** Called when connecting has failed or the connection broke. The channel then tries again. */
  onBroken(): void
  onOpenedElsewhere(): void
}

const longestPause = 2000
/** Longer frames are sent after a short delay, because writing them blocks the page. */
const longFrame = 500_000

/** Sends calls and receives events over the bridge socket. If it breaks, open calls reject, and it reconnects. */
export class SocketChannel implements Channel {
  private socket: WebSocket | undefined
  private queue = [encodeFrame({ kind: 'begin' })]
  private nextId = 1
  private pause = 50
  private readonly waiting = new Map<number, Waiting>()
  private readonly listeners = new Map<string, Set<(...values: unknown[]) => void>>()

  constructor(
    private readonly address: string,
    private readonly key: string,
    private readonly events: ConnectionEvents,
  ) {
    this.connect()
  }

  call(operation: string, args: unknown[]): Promise<unknown> {
    const id = this.nextId++
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      this.send({ kind: 'call', id, operation, args })
    })
  }

  subscribe(event: string, listener: (...values: unknown[]) => void): () => void {
    const listeners = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, listeners.add(listener))
    return () => void listeners.delete(listener)
  }

  /** Calls the page's listeners of an event. */
  emit(event: string, ...values: unknown[]): void {
    for (const listener of this.listeners.get(event) ?? []) {
      try {
        listener(...values)
      } catch (error) {
        reportError(error) // an error in one listener must not stop the others
      }
    }
  }

  send(frame: ToMain): void {
    const text = encodeFrame(frame)
    this.queue.push(text)
    if (text.length < longFrame) this.sendQueue()
    else setTimeout(() => this.sendQueue()) // so that the page can draw first
  }

  /** Sends waiting frames in their order, if the socket is connected. */
  private sendQueue(): void {
    if (this.socket?.readyState !== WebSocket.OPEN) return
    for (const text of this.queue.splice(0)) this.socket.send(text)
  }

  private connect(): void {
    const socket = new WebSocket(this.address, this.key)
    this.socket = socket
    socket.addEventListener('open', () => {
      this.pause = 50
      this.events.onOpen()
      this.sendQueue()
    })
    socket.addEventListener('message', (message) => this.receive(decodeFrame<ToPage>(String(message.data))))
    socket.addEventListener('close', ({ code }) => {
      const unsent = new Set(
        this.queue.map((text) => decodeFrame<ToMain>(text)).map((frame) => 'id' in frame && frame.id),
      )
      for (const [id, { reject }] of this.waiting) {
        if (unsent.has(id)) continue
        this.waiting.delete(id)
        reject(new Error('与程序的连接断开了'))
      }
      if (code === openedElsewhere) return this.events.onOpenedElsewhere()
      this.events.onBroken()
      setTimeout(() => this.connect(), this.pause)
      this.pause = Math.min(this.pause * 2, longestPause)
    })
  }

  private receive(frame: ToPage): void {
    if (frame.kind === 'event') return this.emit(frame.event, ...frame.values)
    const waiting = this.waiting.get(frame.id)
    this.waiting.delete(frame.id)
    if (frame.kind === 'answer') waiting?.resolve(frame.value)
    else waiting?.reject(new Error(frame.message))
  }
}
