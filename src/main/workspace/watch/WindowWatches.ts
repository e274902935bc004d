import type { Unsubscribe } from '../../../shared/result'
import type { ShellWindow } from '../../bridge/ShellWindow'

/** The folders that each window watches until it closes. Each folder is watched once per window. */
export class WindowWatches {
  private readonly watches = new Map<ShellWindow, Map<string, Unsubscribe>>()

  /** Calls `watch` unless the window watches the folder already. `watch` calls `onEnd` when the folder was deleted. */
  start(window: ShellWindow, folder: string, watch: (onEnd: () => void) => Unsubscribe): void {
    const started = this.of(window)
    if (!started.has(folder))
      started.set(
        folder,
        watch(() => started.delete(folder)),
      )
  }

  stop(window: ShellWindow, folder: string): void {
    const started = this.watches.get(window)
    started?.get(folder)?.()
    started?.delete(folder)
  }

  private of(window: ShellWindow): Map<string, Unsubscribe> {
    const known = this.watches.get(window)
    if (known) return known
    const started = new Map<string, Unsubscribe>()
    this.watches.set(window, started)
    window.onClosed(() => {
      for (const stop of started.values()) stop()
      this.watches.delete(window)
    })
    return started
  }
}
