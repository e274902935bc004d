/*
 * Draws the controls of a debug session from the debug store and passes clicks to the commands in
 * `debugging`. Those send a request to the debugger; the buttons change later, when its events
 * have updated the store.
 */
import type { IconName } from '../../../theme/icons'
import { IconButton } from '../../controls/buttons/Button'
import {
  continueDebugging,
  pauseDebugging,
  restartDebugging,
  stepInto,
  stepOut,
  stepOver,
  stopDebugging,
} from './debugging'
import { useDebug } from './useDebug'
import './debugToolbar.css'

/**
 * These buttons stay visible while the program runs but are disabled, since a step needs a paused
 * program.
 */
const STEPS: { icon: IconName; label: string; act(): Promise<void> }[] = [
  { icon: 'RedoDot', label: '单步跳过 (F10)', act: stepOver },
  { icon: 'ArrowDownToDot', label: '单步进入 (F11)', act: stepInto },
  { icon: 'ArrowUpFromDot', label: '单步跳出 (Shift+F11)', act: stepOut },
]

/** The buttons that float over the editor while a program is debugged. */
export function DebugToolbar() {
  const { state, config } = useDebug()
  // While a session is starting its id is still unknown, so the step and pause commands would have
  // nothing to act on.
  if (state !== 'running' && state !== 'paused') return null
  const name = config?.name || '调试'
  // One place holds either Continue or Pause, depending on the state. Pause is disabled for a
  // configuration without `inspect`.
  return (
    <div className="debug-toolbar" role="toolbar" aria-label="调试">
      <span title={name}>{name}</span>
      {state === 'paused' ? (
        <IconButton icon="Play" label="继续 (F5)" onClick={() => void continueDebugging()} />
      ) : (
        <IconButton
          icon="Pause"
          label="暂停 (F6)"
          disabled={!config?.inspect}
          onClick={() => void pauseDebugging()}
        />
      )}
      {STEPS.map(({ icon, label, act }) => (
        <IconButton
          key={label}
          icon={icon}
          label={label}
          disabled={state !== 'paused'}
          onClick={() => void act()}
        />
      ))}
      <IconButton icon="RotateCw" label="重启 (Ctrl+Shift+F5)" onClick={() => void restartDebugging()} />
      <IconButton icon="Square" label="停止 (Shift+F5)" onClick={() => void stopDebugging()} />
    </div>
  )
}
