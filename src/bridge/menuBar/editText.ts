import type { EditCommand } from '../../shared/hostApi/desktop'
import type { HostApi } from '../../shared/hostApi/hostApi'

const keys: Partial<Record<EditCommand, KeyboardEventInit>> = {
  undo: { key: 'z', code: 'KeyZ', keyCode: 90 },
  redo: { key: 'Z', code: 'KeyZ', keyCode: 90, shiftKey: true },
  selectAll: { key: 'a', code: 'KeyA', keyCode: 65 },
}

/**
 * Runs an editing command. The code editor has its own history and reacts only to keys, so a key press is tried
 * first.
 */
export function editText(command: EditCommand, { platform, desktop }: HostApi): void {
  const isMac = platform === 'darwin'
  const field = document.activeElement
  const press =
    !field?.closest('.terminal-view') &&
    keys[command] &&
    new KeyboardEvent('keydown', {
      ...keys[command],
      ctrlKey: !isMac,
      metaKey: isMac,
      bubbles: true,
      cancelable: true,
    })
  const isTaken = press && !field?.dispatchEvent(press)
  if (!isTaken) void desktop.edit(command)
}
