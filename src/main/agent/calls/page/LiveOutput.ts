import { maskKeys } from '../../../base/program/maskSecrets'
import { cleanTerminalOutput } from '../../../tools/commands/launch/cleanTerminalOutput'

/** The output of shorter calls is shown only with their result, so that it doesn't flash up. */
const beforeFirstMs = 300
const joinedMs = 30
const keptRaw = 16_000
const longestShown = 4000
const mostLines = 40
const leftOut = '…\n'

/** Shows the last lines of a running call's output, at a limited rate. */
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
  const lines = maskKeys(cleanTerminalOutput(text)).trimEnd().split('\n')
  // Progress bars overwrite their line, so keep only its last state.
  const whole = lines.slice(-mostLines).map((line) => line.replace(/\r$/, '').replace(/^.*\r/s, ''))
  const shown = whole.join('\n').slice(leftOut.length - longestShown)
  const isCut = lines.length > mostLines || shown.length < whole.join('\n').length
  return isCut ? leftOut + shown : shown
}
