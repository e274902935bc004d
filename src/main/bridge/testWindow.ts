import type { Bridge } from './bridge'
import type { ShellWindow } from './ShellWindow'

/** A test double of a window: it records the events sent to it, and can be closed or reloaded. */
export class TestWindow {
  readonly kind = 'main'
  isClosed = false
  readonly events: { name: string; value: Record<string, unknown> }[] = []
  private readonly closeListeners = new Set<() => void>()
  private readonly pageGoneListeners = new Set<() => void>()

  constructor(
    private readonly bridge: Bridge,
    readonly id = 1,
  ) {}

  send(name: string, value: Record<string, unknown>): boolean {
    this.events.push({ name, value })
    return true
  }

  onClosed(listener: () => void) {
    this.closeListeners.add(listener)
    return () => this.closeListeners.delete(listener)
  }

  onPageGone(listener: () => void) {
    this.pageGoneListeners.add(listener)
    return () => this.pageGoneListeners.delete(listener)
  }

  call<Answer>(operation: string, ...args: unknown[]): Promise<Answer> {
    return this.bridge.dispatch(this as unknown as ShellWindow, operation, args) as Promise<Answer>
  }

  userCloses(): void {
    this.isClosed = true
    this.userReloads()
    for (const listener of this.closeListeners) listener()
  }

  userReloads(): void {
    for (const listener of this.pageGoneListeners) listener()
  }
}
