import { useEffect, useRef } from 'react'
import { useUiTheme } from '../../../stores/uiTheme'
import { TERMINAL_COLOURS } from './colours'
import { screenOf } from './terminals'

/** A terminal's screen, which fills the place that it is given. */
export function TerminalView({ terminalId }: { terminalId: string }) {
  const host = useRef<HTMLDivElement>(null)
  const theme = useUiTheme()
  useEffect(() => {
    const screen = screenOf(terminalId)
    screen?.attach(host.current!)
    screen?.focus()
    return () => screen?.detach()
  }, [terminalId])
  useEffect(() => screenOf(terminalId)?.setTheme(theme), [terminalId, theme])
  const { background } = TERMINAL_COLOURS[theme]
  return <div ref={host} className="terminal-view" style={{ background }} />
}
