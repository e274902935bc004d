import { useEffect, useRef } from 'react'
import { useUiTheme } from '../../../stores/uiTheme'
import { TERMINAL_COLOURS } from './colours'
import { enterTerminal, screenOf, setActiveTerminal } from './terminals'

interface TerminalViewProps {
  terminalId: string
  /** Its keys, and what is run, go to this one. */
  isActive: boolean
}

/** A terminal's screen, which fills the place that it is given. */
export function TerminalView({ terminalId, isActive }: TerminalViewProps) {
  const host = useRef<HTMLDivElement>(null)
  const theme = useUiTheme()
  useEffect(() => {
    const screen = screenOf(terminalId)
    screen?.attach(host.current!)
    return () => screen?.detach()
  }, [terminalId])
  useEffect(() => {
    if (isActive) enterTerminal(terminalId)
  }, [terminalId, isActive])
  useEffect(() => screenOf(terminalId)?.setTheme(theme), [terminalId, theme])
  const { background } = TERMINAL_COLOURS[theme]
  return (
    <div
      ref={host}
      className="terminal-view"
      style={{ background }}
      onFocus={() => setActiveTerminal(terminalId)}
    />
  )
}
