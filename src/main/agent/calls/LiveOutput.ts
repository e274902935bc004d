import { maskKeys } from '../../base/program/maskSecrets'
import { cleanTerminalOutput } from '../../tools/commands/launch/cleanTerminalOutput'

/** A call that ends sooner shows its output with its result: on its own it would only flash up. */
const beforeFirstMs = 300
const joinedMs = 30
const keptRaw = 16_000
const longestShown = 4000
const mostLines = 40

/** What a running call prints, as its user sees it: the last lines, however fast they come. */
export class LiveOutput {
  private text = ''
  private timer: NodeJS.Timeout | undefined
  private hasShown = false

  constructor(private readonly show: (lastLines: string) => void) {}

  add = (text: string): void => {
    this.text = (this.text + text).slice(-keptRaw)
    this.timer ??= setTimeout(() => this.flush(), this.hasShown ? joinedMs : beforeFirstMs)
  }

  flush(): void {
    if (!this.timer) return
    clearTimeout(this.timer)
    this.timer = undefined
    this.hasShown = true
    this.show(lastLines(this.text))
  }
}

function lastLines(text: string): string {
  const lines = maskKeys(cleanTerminalOutput(text)).trimEnd().split('\n').slice(-mostLines)
  // A progress bar writes its line again and again.
  const shown = lines.map((line) => line.replace(/\r$/, '').replace(/^.*\r/s, ''))
  return shown.join('\n').slice(-longestShown)
}
