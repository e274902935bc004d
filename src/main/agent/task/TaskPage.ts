import type { Events, HostApi } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'

const retryMs = 150
const giveUpMs = 60_000

/**
 * Events that go to all windows, because several may show the conversation. The others needn't get each event: they
 * read the stored conversation at the end.
 */
const isForAllWindows = (event: string) => event === 'onEvent' || event === 'onPendingToolApproval'

/**
 * Sends the events of a task to its window. While the page is not connected, for example during a reload, events are
 * queued, so that no question or result gets lost.
 */
export class TaskPage {
  private waiting: ((window: ShellWindow) => boolean)[] = []
  private waitingSince = 0

  constructor(
    private readonly bridge: Bridge,
    private readonly startedIn: ShellWindow | undefined,
    /** All windows, beginning with the one that replaces a closed one. */
    private readonly windows: () => ShellWindow[],
  ) {}

  send<Name extends keyof HostApi, Event extends keyof Events<HostApi[Name]> & string>(
    namespace: Name,
    event: Event,
    ...values: Events<HostApi[Name]>[Event] extends unknown[] ? Events<HostApi[Name]>[Event] : never
  ): void {
    const deliver = (window: ShellWindow) => this.bridge.send(window, namespace, event, ...values)
    if (isForAllWindows(event))
      for (const window of this.windows()) if (window !== this.window()) deliver(window)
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
