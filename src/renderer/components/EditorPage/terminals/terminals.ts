import { create } from 'zustand'
import { messageOf } from '../../../../shared/result'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { Screen } from './Screen'

/** The main process is told about drawn output in steps of this many characters. */
const ACKNOWLEDGED_LENGTH = 50_000

interface TerminalEntry {
  id: string
  /** Undefined while no shell is running. */
  ptyId?: number
  title: string
  /** The folder in which the shell was started. */
  folder?: string
}

interface Terminals {
  /** In the order in which they were created. */
  terminals: TerminalEntry[]
  activeId: string | null
  /** The terminal that is shown beside the active one. */
  splitId: string | null
}

/** The terminals of this page. They live until they or the page are closed. */
export const useTerminals = create<Terminals>()(() => ({ terminals: [], activeId: null, splitId: null }))

const screens = new Map<string, Screen>()
let lastNumber = 0

/** Terminals that were opened automatically with the panel. They don't take the focus. */
const openedAutomatically = new Set<string>()

/** What has been typed into terminals whose shells are still starting. */
const typedEarly = new Map<string, string>()

export const screenOf = (id: string) => screens.get(id)
export const activeTerminal = () => terminalBy(({ id }) => id === useTerminals.getState().activeId)

/** Activates a terminal. If it was the second one of a split, the two change roles. */
export const setActiveTerminal = (id: string): void =>
  useTerminals.setState(({ activeId, splitId }) => ({
    activeId: id,
    splitId: splitId === id ? activeId : splitId,
  }))

/** Focuses a terminal when it is shown, unless it was opened automatically. */
export function focusTerminal(id: string): void {
  if (!openedAutomatically.delete(id)) screens.get(id)?.focus()
}

/** Creates a terminal in the open folder and activates it. Without a folder, it has no shell. */
export async function createTerminal({ isAsked = true } = {}): Promise<TerminalEntry> {
  const folder = folderPath()
  const id = `term-${++lastNumber}`
  const screen = new Screen({
    onInput: (data) => typeInto(id, data),
    onResized: (...size) => callShell(id, (ptyId) => hostApi.pty.resize(ptyId, ...size)),
  })
  screens.set(id, screen)
  if (!isAsked) openedAutomatically.add(id)
  const entry: TerminalEntry = { id, title: '终端', folder }
  useTerminals.setState(({ terminals }) => ({ terminals: [...terminals, entry], activeId: id }))
  if (folder) await startShell(id, folder, screen)
  return terminalBy((terminal) => terminal.id === id) ?? entry
}

async function startShell(id: string, folder: string, screen: Screen): Promise<void> {
  listen()
  typedEarly.set(id, '')
  try {
    const { id: ptyId, shell } = await hostApi.pty.create(folder)
    if (!screens.has(id)) return void hostApi.pty.dispose(ptyId) // closed while the shell was starting
    changeTerminal(id, { ptyId, title: freeTitle(shell) })
    callShell(id, () => hostApi.pty.resize(ptyId, ...screen.size))
    const typed = typedEarly.get(id)
    if (typed) callShell(id, () => hostApi.pty.write(ptyId, typed))
  } catch (error) {
    screen.writeLine(`\x1b[31m终端启动失败: ${messageOf(error)}\x1b[0m`)
  } finally {
    typedEarly.delete(id)
  }
}

function typeInto(id: string, data: string): void {
  const earlier = typedEarly.get(id)
  if (earlier === undefined) callShell(id, (ptyId) => hostApi.pty.write(ptyId, data))
  else typedEarly.set(id, earlier + data)
}

/** Returns an unused title: "bash", then "bash 2". */
function freeTitle(shell: string): string {
  const taken = new Set(useTerminals.getState().terminals.map(({ title }) => title))
  let number = 1
  const title = () => (number === 1 ? shell : `${shell} ${number}`)
  while (taken.has(title())) number++
  return title()
}

export async function killTerminal(id: string): Promise<void> {
  const ptyId = terminalBy((terminal) => terminal.id === id)?.ptyId
  screens.get(id)?.dispose()
  screens.delete(id)
  useTerminals.setState(({ terminals, activeId, splitId }) => {
    const left = terminals.filter((terminal) => terminal.id !== id)
    const isShown = id === activeId || id === splitId
    return {
      terminals: left,
      activeId: activeId === id ? (splitId ?? left.at(-1)?.id ?? null) : activeId,
      splitId: isShown ? null : splitId, // the other terminal of the split stays visible
    }
  })
  if (ptyId !== undefined) await hostApi.pty.dispose(ptyId)
}

/** Opens a new terminal beside the active one, or ends the split. */
export async function toggleSplit(): Promise<void> {
  const { activeId, splitId } = useTerminals.getState()
  if (splitId) return useTerminals.setState({ splitId: null })
  const created = createTerminal()
  const beside = useTerminals.getState().activeId
  if (activeId) useTerminals.setState({ activeId, splitId: beside })
  else showToast('已新建终端，再执行一次即可拆分')
  await created
}

export function clearTerminal(): void {
  const active = activeTerminal()
  if (active) screens.get(active.id)?.clear()
}

/** Prints a message in a terminal without sending it to the shell. */
export function writeOnScreen(id: string, text: string): void {
  screens.get(id)?.writeLine(text)
}

function terminalBy(isWanted: (terminal: TerminalEntry) => boolean): TerminalEntry | undefined {
  return useTerminals.getState().terminals.find(isWanted)
}

function changeTerminal(id: string, change: Partial<TerminalEntry>): void {
  useTerminals.setState(({ terminals }) => ({
    terminals: terminals.map((terminal) => (terminal.id === id ? { ...terminal, ...change } : terminal)),
  }))
}

/** Calls `act` if the terminal has a shell. Errors are ignored, because the shell may just have ended. */
function callShell(id: string, act: (ptyId: number) => Promise<unknown>): void {
  const ptyId = terminalBy((terminal) => terminal.id === id)?.ptyId
  if (ptyId !== undefined) act(ptyId).catch(() => {})
}

let isListening = false

/**
 * Subscribes to the terminals' output once per page, because shells keep running while another view is shown.
 */
function listen(): void {
  if (isListening) return
  isListening = true
  const drawn = new Map<number, number>()
  const acknowledge = (ptyId: number, length: number) => {
    const unacknowledged = (drawn.get(ptyId) ?? 0) + length
    drawn.set(ptyId, unacknowledged < ACKNOWLEDGED_LENGTH ? unacknowledged : 0)
    if (unacknowledged >= ACKNOWLEDGED_LENGTH) void hostApi.pty.acknowledge(ptyId, unacknowledged)
  }
  hostApi.pty.onData(({ id, data }) => {
    const entry = terminalBy(({ ptyId }) => ptyId === id)
    if (entry) screens.get(entry.id)?.write(data, () => acknowledge(id, data.length))
  })
  hostApi.pty.onExit(({ id, exitCode }) => {
    drawn.delete(id)
    const entry = terminalBy(({ ptyId }) => ptyId === id)
    if (!entry) return
    changeTerminal(entry.id, { ptyId: undefined })
    screens.get(entry.id)?.writeLine(`\r\n\x1b[90m进程已退出，退出码: ${exitCode}\x1b[0m`)
  })
}
