import { maskKeys } from '../../../base/program/maskSecrets'
import { cleanTerminalOutput } from '../../../tools/commands/launch/cleanTerminalOutput'

/** The output of shorter calls is shown only with their result, so that it doesn't flash up. */
const beforeFirstMs = 300
const joinedMs = 30
const maxRawLength = 16_000
const maxShownLength = 4000
const maxLines = 40
const omissionMark = '…\n'

/** Shows the last lines of a running call's output, at a limited rate. */
export class LiveOutput {
  private text = ''
  private timer: NodeJS.Timeout | undefined
  private hasShown = false

  constructor(private readonly show: (lastLines: string) => void) {}

  add = (text: string): void => {
    this.text = (this.text + text).slice(-maxRawLength)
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
  const whole = lines.slice(-maxLines).map((line) => line.replace(/\r$/, '').replace(/^.*\r/s, ''))
  const shown = whole.join('\n').slice(omissionMark.length - maxShownLength)
  const isCut = lines.length > maxLines || shown.length < whole.join('\n').length
  return isCut ? omissionMark + shown : shown
}
