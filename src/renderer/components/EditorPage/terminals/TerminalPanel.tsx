/*
 * Shows the active terminal and the split one beside a list of all terminals, taken from a shared
 * store. Buttons and rows only call functions of that store's module, and the changed state then
 * renders the panel again. Opening the panel in a trusted folder without terminals also starts
 * one.
 */
import { useEffect, useRef, useState } from 'react'
import { IconButton } from '../../controls/buttons/Button'
import { ListRow } from '../../controls/lists/ListRow'
import { useFolder } from '../folder/useFolder'
import { useTrust } from '../folder/trust'
import { createTerminal, killTerminal, setActiveTerminal, toggleSplit, useTerminals } from './terminals'
import { TerminalView } from './TerminalView'
import './terminals.css'

/** The terminals of the open folder: one or two side by side, and a list of all. */
export function TerminalPanel() {
  const { terminals, activeId, splitId } = useTerminals()
  // Selects only the path, so other changes to the folder's state don't render the panel again.
  const folder = useFolder(({ folder }) => folder?.path)
  const isTrusted = useTrust()
  const user = useUser()
  // Runs again when the folder or its trust changes. The number of terminals is read from the
  // store instead of being a dependency, so closing the last terminal doesn't start a new one at
  // once.
  useEffect(() => {
    // The user's prompt may call git, which would run programs that an untrusted folder names.
    if (!folder || !isTrusted || useTerminals.getState().terminals.length > 0) return
    void createTerminal({ isAsked: false })
  }, [folder, isTrusted])
  const list = useRef<HTMLElement>(null)
  // With `nearest`, a row that is already in view doesn't move.
  useEffect(() => {
    if (activeId) list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [activeId])
  return (
    <div className="terminal-panel">
      {!activeId && <p>没有终端，点击右侧 ＋ 新建</p>}
      {terminals
        .filter(({ id }) => id === activeId || id === splitId)
        .map(({ id }) => (
          <TerminalView key={id} terminalId={id} isActive={id === activeId} />
        ))}
      <aside ref={list} aria-label="终端列表">
        <header>
          <IconButton icon="Plus" label="新建终端" onClick={() => void createTerminal()} />
          <IconButton
            icon="SquareSplitHorizontal"
            label={splitId ? '取消拆分终端' : '拆分终端'}
            aria-pressed={splitId !== null}
            onClick={() => void toggleSplit()}
          />
        </header>
        {terminals.map(({ id, title, folder }) => (
          <ListRow
            key={id}
            icon="Terminal"
            label={title}
            title={[user, folder].filter(Boolean).join(' · ')}
            isCurrent={id === activeId}
            onOpen={() => setActiveTerminal(id)}
          >
            <IconButton icon="X" size={14} label="关闭终端" onClick={() => void killTerminal(id)} />
          </ListRow>
        ))}
      </aside>
    </div>
  )
}

/** Returns the user and machine name of the terminals. */
function useUser(): string {
  // Empty until the host answers; row titles then leave it out and show just the folder.
  const [user, setUser] = useState('')
  useEffect(() => {
    void hostApi.system.getInfo().then(({ username, hostname }) => setUser(`${username}@${hostname}`))
  }, [])
  return user
}
