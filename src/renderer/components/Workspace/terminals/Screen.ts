import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { copyToClipboard } from '../../controls/buttons/copyToClipboard'
import { openAddress } from '../../controls/files/openOutside'
import type { UiTheme } from '../../../stores/uiTheme'
import { TERMINAL_COLOURS } from './colours'

interface ScreenEvents {
  /** Keys and pasted text, as the shell reads them. */
  onInput(data: string): void
  onResized(cols: number, rows: number): void
}

/** Such as a development server's, under which the user finds the page. */
const openLink = (_: MouseEvent, address: string) => void openAddress(address)

/** What the emulator says of itself when a program asks, and of its focus. */
// oxlint-disable-next-line no-control-regex -- it begins with one
const REPLY = /^\x1b(\[([IO]|[?>\d][\d;$]*[cnRty])$|P|\])/

/** Enter, and Ctrl with C, D or U. */
const LINE_ENDS = new Set('\r\x03\x04\x15')

/** What a terminal has printed, and its keyboard. It goes on while it isn't shown. */
export class Screen {
  private readonly emulator = new Terminal({
    fontSize: 12,
    fontFamily: "'SF Mono', 'Fira Code', 'Cascadia Code', 'Consolas', monospace",
    cursorBlink: true,
    scrollback: 5000,
    overviewRuler: { width: 8 }, // of the scroll bar, too
    minimumContrastRatio: 4.5, // programs choose their colours for a dark screen
    allowProposedApi: true, // for how wide a character is
    linkHandler: { activate: openLink }, // the emulator's own would ask with a question that stops the page
  })
  private readonly fitAddon = new FitAddon()
  /** Something was typed that Enter, or whatever drops a line, hasn't ended: what is run there would be added to it. */
  isLineBegun = false
  private readonly hostSize = new ResizeObserver(() => this.fit())

  constructor(events: ScreenEvents) {
    this.emulator.loadAddon(this.fitAddon)
    this.emulator.loadAddon(new WebLinksAddon(openLink))
    this.emulator.loadAddon(new Unicode11Addon())
    this.emulator.unicode.activeVersion = '11' // programs count two places for 🍵, as for 茶
    this.emulator.onData((data) => {
      if (!REPLY.test(data)) this.isLineBegun = !LINE_ENDS.has(data.at(-1)!)
      events.onInput(data)
    })
    this.emulator.buffer.onBufferChange(() => (this.isLineBegun = false)) // the keys were a full-screen program's
    this.emulator.onResize(({ cols, rows }) => events.onResized(cols, rows))
    this.emulator.attachCustomKeyEventHandler((event) => this.isForShell(event))
  }

  get size(): [cols: number, rows: number] {
    return [this.emulator.cols, this.emulator.rows]
  }

  attach(host: HTMLElement): void {
    if (this.emulator.element) host.append(this.emulator.element)
    else this.emulator.open(host)
    this.hostSize.observe(host)
  }

  detach(): void {
    this.hostSize.disconnect()
    this.emulator.element?.remove()
  }

  /** What is marked, or else the last lines that were printed. */
  readText(mostLines: number): string {
    if (this.emulator.hasSelection()) return this.emulator.getSelection()
    const { active } = this.emulator.buffer
    let text = ''
    for (let at = 0; at < active.length; at++) {
      const line = active.getLine(at)
      // A long line goes on in the next row.
      text += `${line?.isWrapped || at === 0 ? '' : '\n'}${line?.translateToString(true) ?? ''}`
    }
    return text.trimEnd().split('\n').slice(-mostLines).join('\n')
  }

  focus(): void {
    this.emulator.focus()
  }

  setTheme(theme: UiTheme): void {
    this.emulator.options.theme = TERMINAL_COLOURS[theme]
  }

  write(data: string, onDrawn?: () => void): void {
    this.emulator.write(data, onDrawn)
  }

  /** Text that no terminal device has prepared. */
  writeLine(text: string): void {
    this.emulator.write(`${text.replaceAll(/\r?\n/g, '\r\n')}\r\n`)
  }

  /** All but the line that is being typed. What a full-screen program has drawn is its own. */
  clear(): void {
    if (this.emulator.buffer.active.type === 'normal') this.emulator.clear()
  }

  dispose(): void {
    this.detach()
    this.emulator.dispose()
  }

  /** A screen that is out of sight keeps its size. */
  private fit(): void {
    if (this.emulator.element?.offsetParent) this.fitAddon.fit()
  }

  /** Ctrl+Shift copies and pastes; on Windows Ctrl alone does, too, though without a selection its C interrupts. */
  private isForShell(event: KeyboardEvent): boolean {
    const { ctrlKey, shiftKey, altKey, code } = event
    if (!ctrlKey || altKey || !(shiftKey || hostApi.platform === 'win32')) return true
    if (code === 'KeyV') return false // the browser pastes, and the emulator takes it from there
    if (code !== 'KeyC' || !(shiftKey || this.emulator.hasSelection())) return true
    event.preventDefault()
    if (event.type === 'keydown' && this.emulator.hasSelection()) {
      void copyToClipboard(this.emulator.getSelection())
      this.emulator.clearSelection() // the next Ctrl+C interrupts
    }
    return false
  }
}
