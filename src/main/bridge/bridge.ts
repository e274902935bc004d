import { AsyncLocalStorage } from 'node:async_hooks'
import type { Answers, Events, HostApi } from '../../shared/hostApi/hostApi'
import type { ShellWindow } from './ShellWindow'

type Operation = (...args: unknown[]) => unknown

/** The main process's end of `hostApi`: one handler a name, whoever registers it. */
export class Bridge {
  private readonly handlers = new Map<string, Operation>()
  private markComplete = () => {}
  private readonly completed = new Promise<void>((resolve) => (this.markComplete = resolve))
  private markWanted = () => {}
  /** Settles when a page first calls what nobody answers yet. */
  readonly wanted = new Promise<void>((resolve) => (this.markWanted = resolve))
  private readonly caller = new AsyncLocalStorage<ShellWindow>()

  /** Takes all operations of a namespace together, so that a missing one doesn't compile. */
  handle<Name extends keyof HostApi>(name: Name, answers: Answers<HostApi[Name]>): void {
    this.register(name, answers)
  }

  /** The window whose call is being answered. */
  callingWindow(): ShellWindow | undefined {
    return this.caller.getStore()
  }

  /** Answers false when the page is not connected. */
  send<Name extends keyof HostApi, Event extends keyof Events<HostApi[Name]> & string>(
    window: ShellWindow,
    namespace: Name,
    event: Event,
    ...values: Events<HostApi[Name]>[Event] extends unknown[] ? Events<HostApi[Name]>[Event] : never
  ): boolean {
    return window.send(`${namespace}.${event}`, ...values)
  }

  /** Whoever answers an operation has been registered by now. Until then, calls of unknown ones wait. */
  complete(): void {
    this.markComplete()
  }

  async answer(window: ShellWindow, operation: string, args: unknown[]): Promise<unknown> {
    if (!this.handlers.has(operation)) {
      this.markWanted()
      await this.completed
    }
    const run = this.handlers.get(operation)
    if (!run) throw new Error(`没有这个操作：${operation}`)
    return this.caller.run(window, () => run(...args))
  }

  private register(name: string, answers: unknown): void {
    if (typeof answers === 'function') {
      if (this.handlers.has(name)) throw new Error(`${name} is answered twice`)
      this.handlers.set(name, answers as Operation)
      return
    }
    for (const [member, answer] of Object.entries(answers as object))
      this.register(`${name}.${member}`, answer)
  }
}
