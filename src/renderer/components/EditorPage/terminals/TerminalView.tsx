/*
 * Attaches a terminal's existing screen to a div and keeps focus and theme in step with the props;
 * unmounting only detaches the screen, which stays in the map in terminals.ts.
 */
import { useEffect, useRef } from 'react'
import { useUiTheme } from '../../../stores/uiTheme'
import { TERMINAL_COLOURS } from './colours'
import { focusTerminal, screenOf, setActiveTerminal } from './terminals'

interface TerminalViewProps {
  terminalId: string
  /** Whether this terminal receives the keyboard and new commands. */
  isActive: boolean
}

/** Shows a terminal's screen. */
export function TerminalView({ terminalId, isActive }: TerminalViewProps) {
  const host = useRef<HTMLDivElement>(null)
  const theme = useUiTheme()
  useEffect(() => {
    const screen = screenOf(terminalId)
    screen?.attach(host.current!)
    return () => screen?.detach()
  }, [terminalId])
  // Must stay below the attaching effect: effects run in order, so the screen is in the page
  // before it is focused.
  useEffect(() => {
    if (isActive) focusTerminal(terminalId)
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
