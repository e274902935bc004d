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
  /** Typed keys and pasted text, as terminal input. */
  onInput(data: string): void
  onResized(cols: number, rows: number): void
}

/** Opens a link that a program has printed, such as a development server's address. */
const openLink = (_: MouseEvent, address: string) => void openAddress(address)

/** Matches what the emulator sends by itself: replies to a program's queries, and focus events. */
// oxlint-disable-next-line no-control-regex -- it begins with one
const REPLY = /^\x1b(\[([IO]|[?>\d][\d;$]*[cnRty])$|P|\])/

/** Enter, Ctrl+C, Ctrl+D and Ctrl+U: keys that end or drop the current line. */
const LINE_ENDS = new Set('\r\x03\x04\x15')

/** The screen and keyboard of a terminal. It keeps receiving output while it isn't visible. */
export class Screen {
  private readonly emulator = new Terminal({
    fontSize: 12,
    fontFamily: "'SF Mono', 'Fira Code', 'Cascadia Code', 'Consolas', monospace",
    cursorBlink: true,
    scrollback: 5000,
    overviewRuler: { width: 8 }, // also the width of the scroll bar
    minimumContrastRatio: 4.5, // most programs choose colours for a dark background
    allowProposedApi: true, // needed for the Unicode addon
    linkHandler: { activate: openLink }, // the default handler uses `confirm()`, which blocks the page
  })
  private readonly fitAddon = new FitAddon()
  /** Whether the user has typed part of a line. A command that is run now would be appended to it. */
  isLineBegun = false
  private readonly hostSize = new ResizeObserver(() => this.fit())

  constructor(events: ScreenEvents) {
    this.emulator.loadAddon(this.fitAddon)
    this.emulator.loadAddon(new WebLinksAddon(openLink))
    this.emulator.loadAddon(new Unicode11Addon())
    this.emulator.unicode.activeVersion = '11' // programs expect emoji to be two columns wide
    this.emulator.onData((data) => {
      if (!REPLY.test(data)) this.isLineBegun = !LINE_ENDS.has(data.at(-1)!)
      events.onInput(data)
    })
    // The typed keys were meant for a full-screen program.
    this.emulator.buffer.onBufferChange(() => (this.isLineBegun = false))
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

  /** Returns the selected text, or else the last printed lines. */
  readText(maxLines: number): string {
    if (this.emulator.hasSelection()) return this.emulator.getSelection()
    const { active } = this.emulator.buffer
    let text = ''
    for (let at = 0; at < active.length; at++) {
      const line = active.getLine(at)
      // A wrapped row continues the line before it.
      text += `${line?.isWrapped || at === 0 ? '' : '\n'}${line?.translateToString(true) ?? ''}`
    }
    return text.trimEnd().split('\n').slice(-maxLines).join('\n')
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

  /** Prints a message of this program, which has no carriage returns yet. */
  writeLine(text: string): void {
    this.emulator.write(`${text.replaceAll(/\r?\n/g, '\r\n')}\r\n`)
  }

  /** Clears everything except the current line. A full-screen program's output stays. */
  clear(): void {
    if (this.emulator.buffer.active.type === 'normal') this.emulator.clear()
  }

  dispose(): void {
    this.detach()
    this.emulator.dispose()
  }

  /** Fits the terminal to its element. A hidden terminal keeps its size. */
  private fit(): void {
    if (this.emulator.element?.offsetParent) this.fitAddon.fit()
  }

  /**
   * Returns whether a key is sent to the shell. Ctrl+Shift+C and V copy and paste. On Windows, Ctrl+C and V
   * do too, but Ctrl+C without a selection interrupts.
   */
  private isForShell(event: KeyboardEvent): boolean {
    const { ctrlKey, shiftKey, altKey, code } = event
    if (!ctrlKey || altKey || !(shiftKey || hostApi.platform === 'win32')) return true
    if (code === 'KeyV') return false // the browser pastes, and the emulator handles that event
    if (code !== 'KeyC' || !(shiftKey || this.emulator.hasSelection())) return true
    event.preventDefault()
    if (event.type === 'keydown' && this.emulator.hasSelection()) {
      void copyToClipboard(this.emulator.getSelection())
      this.emulator.clearSelection() // lets the next Ctrl+C interrupt
    }
    return false
  }
}
