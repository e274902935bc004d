import { AsyncLocalStorage } from 'node:async_hooks'
import type { Handlers, Events, HostApi } from '../../shared/hostApi/hostApi'
import type { ShellWindow } from './ShellWindow'

type Operation = (...args: unknown[]) => unknown

/** The main process's side of `hostApi`. Each operation has one handler. */
export class Bridge {
  private readonly handlers = new Map<string, Operation>()
  private markComplete = () => {}
  private readonly completed = new Promise<void>((resolve) => (this.markComplete = resolve))
  private markUnhandledCall = () => {}
  /** Resolves when a page first calls an operation that has no handler yet. */
  readonly unhandledCall = new Promise<void>((resolve) => (this.markUnhandledCall = resolve))
  private readonly caller = new AsyncLocalStorage<ShellWindow>()

  /** Registers the handlers of a whole namespace. The type ensures that none is missing. */
  handle<Name extends keyof HostApi>(name: Name, handlers: Handlers<HostApi[Name]>): void {
    this.register(name, handlers)
  }

  /** The window whose call is being handled. */
  callingWindow(): ShellWindow | undefined {
    return this.caller.getStore()
  }

  /** Sends an event to a page. Returns false if the page isn't connected. */
  send<Name extends keyof HostApi, Event extends keyof Events<HostApi[Name]> & string>(
    window: ShellWindow,
    namespace: Name,
    event: Event,
    ...values: Events<HostApi[Name]>[Event] extends unknown[] ? Events<HostApi[Name]>[Event] : never
  ): boolean {
    return window.send(`${namespace}.${event}`, ...values)
  }

  /** Called when all handlers are registered. Until then, calls of unknown operations wait. */
  complete(): void {
    this.markComplete()
  }

  async dispatch(window: ShellWindow, operation: string, args: unknown[]): Promise<unknown> {
    if (!this.handlers.has(operation)) {
      this.markUnhandledCall()
      await this.completed
    }
    const run = this.handlers.get(operation)
    if (!run) throw new Error(`没有这个操作：${operation}`)
    return this.caller.run(window, () => run(...args))
  }

  private register(name: string, handlers: unknown): void {
    if (typeof handlers === 'function') {
      if (this.handlers.has(name)) throw new Error(`${name} has two handlers`)
      this.handlers.set(name, handlers as Operation)
      return
    }
    for (const [member, handler] of Object.entries(handlers as object))
      this.register(`${name}.${member}`, handler)
  }
}
