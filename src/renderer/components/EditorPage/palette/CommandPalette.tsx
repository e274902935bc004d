/*
 * Shows a modal dialog with a text input and a list of matches, which are files, symbols or
 * commands. The stores decide whether it is open and with which commands. Inside, the input text
 * is the main state: on each render the list, the query and the entries are derived from it, and
 * `at` is the index of the selected entry. Choosing an entry closes the palette first and then
 * runs the entry.
 */
import { useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import { Badge } from '../../controls/Badge'
import { FileIcon } from '../../controls/files/FileIcon'
import { isComposing } from '../../controls/isComposing'
import { Marked } from '../../controls/Marked'
import { useLayout, type PaletteMode } from '../layout/useLayout'
import { commandEntries, fileEntries, symbolEntries, type PaletteEntry } from './entries'
import { paletteCommands } from './paletteCommands'
import { closePalette, usePickList, type PaletteCommand } from '../layout/pickList'
import { useFoundFiles } from './useFoundFiles'
import { hasServers, useFoundSymbols } from './useFoundSymbols'
import './palette.css'

type List = NonNullable<PaletteMode>

/** What the palette lists, depending on the first character of the input. */
const lists: Record<List, { prefix: string; icon: IconName; label: string; placeholder: string }> = {
  commands: { prefix: '>', icon: 'Terminal', label: '命令', placeholder: '输入命令名称…' },
  symbols: { prefix: '#', icon: 'Code', label: '符号', placeholder: '输入函数、类型等的名称…' },
  files: {
    prefix: '',
    icon: 'Search',
    label: '文件',
    placeholder: '按文件名搜索（输入 > 使用命令，输入 # 查找符号）',
  },
}
/**
 * `files` is left out because its empty prefix would match any input; it is the fallback instead.
 */
const prefixed = ['commands', 'symbols'] as const

/** A dialog that finds files, symbols and commands by some of their letters. */
export function CommandPalette() {
  // A mode takes precedence over a pick list. The keys make React mount a new palette when the
  // mode changes, so that the input starts with the right prefix.
  const mode = useLayout(({ palette }) => palette)
  const own = usePickList(({ commands }) => commands)
  if (mode) return <Palette key={mode} commands={paletteCommands()} first={mode} />
  return own && <Palette key="own" commands={own} />
}

interface PaletteProps {
  commands: PaletteCommand[]
  /** What is listed before the user types. Without it, there are only commands. */
  first?: List
}

function Palette({ commands, first }: PaletteProps) {
  const [input, setInput] = useState(lists[first ?? 'commands'].prefix)
  const [at, setAt] = useState(0)
  const dialog = useRef<HTMLDialogElement>(null)
  const listId = useId()
  // With `first`, the user can switch lists by typing another prefix. A pick list stays with its
  // commands whatever is typed.
  const list = first ? (prefixed.find((name) => input.startsWith(lists[name].prefix)) ?? 'files') : 'commands'
  // In a pick list the user can delete the ">", and then the whole input is the query.
  const query = (input.startsWith(lists[list].prefix) ? input.slice(lists[list].prefix.length) : input).trim()
  // Splits off a line number: "main.ts:12" gives "main.ts" and "12". Without a colon, `line` is
  // undefined and `Number(line)` is NaN; with a bare colon it is 0. Each part is optional, so a
  // single-line query always matches.
  const [, name = '', line] = /^(.*?)(?::(\d*))?$/.exec(query)!
  const isForFiles = list === 'files'
  const found = useFoundFiles(name, isForFiles)
  const symbols = useFoundSymbols(query, list === 'symbols')
  const entries = {
    files: () => fileEntries(found.files ?? [], Number(line)),
    symbols: () => symbolEntries(symbols.found ?? [], query),
    commands: () => commandEntries(commands, query),
  }[list]()
  const { icon, label, placeholder } = lists[list]

  // Closing the dialog before it is removed returns the focus to the element that had it.
  useLayoutEffect(() => {
    const element = dialog.current!
    element.showModal()
    return () => element.close()
  }, [])

  // Another text gives other entries, so the selection returns to the first.
  const type = (text: string) => {
    setInput(text)
    setAt(0)
  }
  // Does nothing without an entry, as when Enter is pressed in an empty list. `flushSync` removes
  // the dialog at once; otherwise its cleanup could take the focus back from whatever the entry
  // opens.
  const choose = (entry: PaletteEntry | undefined) => {
    if (!entry) return
    flushSync(closePalette) // returns the focus before the command opens something else
    void entry.run()
  }
  // Puts the selected command's full label in the input. The new text can change the order of the
  // matches, so the same entry is looked up by key in the new list to keep it selected.
  const complete = (entry: PaletteEntry | undefined) => {
    if (list !== 'commands' || !entry) return
    setInput(`>${entry.label}`)
    setAt(commandEntries(commands, entry.label).findIndex(({ key }) => key === entry.key))
  }
  const keys: Record<string, () => unknown> = {
    // The outer `max` matters for an empty list, where the last index would be -1.
    ArrowDown: () => setAt(Math.max(0, Math.min(at + 1, entries.length - 1))),
    ArrowUp: () => setAt(Math.max(0, at - 1)),
    // For files, Enter waits for `newest()` instead of using the rendered entries, then takes the
    // entry at the selected index.
    Enter: async () => choose(isForFiles ? fileEntries(await found.newest(), Number(line))[at] : entries[at]),
    Tab: () => complete(entries[at]),
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const act = keys[event.key]
    // While an input method is composing, Enter and the arrows belong to it and must not act on
    // the list.
    if (!act || isComposing(event)) return
    event.preventDefault()
    void act()
  }

  return (
    <dialog
      ref={dialog}
      className="palette"
      aria-label="命令面板"
      closedby="any"
      data-commands="view:command-palette view:quick-open go:symbol-in-workspace"
      onClose={closePalette}
    >
      <header>
        <Icon name={icon} size={16} />
        <input
          autoFocus
          role="combobox"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={entries[at] && `${listId}${at}`}
          placeholder={placeholder}
          value={input}
          onChange={({ target }) => type(target.value)}
          onKeyDown={onKeyDown}
        />
        <Badge>{label}</Badge>
      </header>
      <ul id={listId} role="listbox" aria-label={label}>
        {entries.map((entry, index) => (
          <li
            key={entry.key}
            ref={index === at ? showRow : undefined}
            id={`${listId}${index}`}
            role="option"
            aria-selected={index === at}
            onPointerMove={() => index !== at && setAt(index)}
            onClick={() => choose(entry)}
          >
            {entry.category ? <Badge>{entry.category}</Badge> : <FileIcon name={entry.label} size={15} />}
            <span>
              <Marked text={entry.label} ranges={entry.marks} />
            </span>
            {entry.shortcut && <kbd>{entry.shortcut}</kbd>}
            {entry.place && (
              <data title={entry.place}>
                <bdi dir="ltr">{entry.place}</bdi>
              </data>
            )}
          </li>
        ))}
      </ul>
      {entries.length === 0 && (
        <Empty list={list} isSearching={isForFiles ? !found.files : symbols.isSearching} />
      )}
    </dialog>
  )
}

/**
 * Explains an empty list. During a search it shows nothing, so that "no matches" doesn't appear
 * too early.
 */
function Empty({ list, isSearching }: { list: List; isSearching: boolean }) {
  if (list === 'symbols' && !hasServers())
    return <p>先打开一个代码文件，它的语言服务会找到整个文件夹里的符号</p>
  return isSearching ? null : <p>没有匹配结果</p>
}

/**
 * As a ref, this constant function is called when a row becomes selected, not on every render;
 * React passes null when it is detached.
 */
const showRow = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'nearest' })
