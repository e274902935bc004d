import type { Events, HostApi } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'

const retryMs = 150
const giveUpMs = 60_000

/** Other windows may have the task's conversation open. Should they miss something, they read it at the task's end. */
const isForAll = (event: string) => event === 'onEvent' || event === 'onPendingToolApproval'

/**
 * The window that shows a task. While its page is not connected (it is being loaded again, say) events
 * wait in order: a question or an end that got lost could never be made good.
 */
export class TaskPage {
  private waiting: ((window: ShellWindow) => boolean)[] = []
  private waitingSince = 0

  constructor(
    private readonly bridge: Bridge,
    private readonly startedIn: ShellWindow | undefined,
    /** The one that takes over from a closed one first. */
    private readonly windows: () => ShellWindow[],
  ) {}

  send<Name extends keyof HostApi, Event extends keyof Events<HostApi[Name]> & string>(
    namespace: Name,
    event: Event,
    ...values: Events<HostApi[Name]>[Event] extends unknown[] ? Events<HostApi[Name]>[Event] : never
  ): void {
    const deliver = (window: ShellWindow) => this.bridge.send(window, namespace, event, ...values)
    if (isForAll(event)) for (const window of this.windows()) if (window !== this.window()) deliver(window)
    if (this.waiting.length === 0 && this.deliver(deliver)) return
    if (this.waiting.length === 0) {
      this.waitingSince = Date.now()
      this.retryLater()
    }
    this.waiting.push(deliver)
  }

  private deliver(event: (window: ShellWindow) => boolean): boolean {
    const window = this.window()
    return window !== undefined && event(window)
  }

  private window(): ShellWindow | undefined {
    return this.startedIn?.isClosed === false ? this.startedIn : this.windows().at(0)
  }

  private retryLater(): void {
    setTimeout(() => {
      const undelivered = this.waiting.findIndex((event) => !this.deliver(event))
      this.waiting = undelivered < 0 ? [] : this.waiting.slice(undelivered)
      if (Date.now() - this.waitingSince > giveUpMs) this.waiting = []
      if (this.waiting.length > 0) this.retryLater()
    }, retryMs).unref()
  }
}
