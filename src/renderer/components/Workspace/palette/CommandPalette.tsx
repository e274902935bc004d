/*
 * Shows a modal list of files or commands, filtered by what is typed, and runs the chosen entry.
 * The outer component picks the source: the mode in `useLayout` comes first, then a list set in
 * `usePickList`. The inner one holds the input and the selected row, and derives the entries from
 * them at each rendering. Choosing closes the palette through both stores before the entry runs.
 */
import { useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { Icon } from '../../../theme/Icon'
import { Badge } from '../../controls/Badge'
import { FileIcon } from '../../controls/files/FileIcon'
import { isComposing } from '../../controls/isComposing'
import { Marked } from '../../controls/Marked'
import { useLayout } from '../layout/useLayout'
import { commandEntries, fileEntries, type PaletteEntry } from './entries'
import { paletteCommands } from './paletteCommands'
import { closePalette, usePickList, type PaletteCommand } from '../layout/pickList'
import { useFoundFiles } from './useFoundFiles'
import './palette.css'

/** A dialog that finds files and commands by some of their letters. */
export function CommandPalette() {
  const mode = useLayout(({ palette }) => palette)
  const own = usePickList(({ commands }) => commands)
  // The key differs by mode, so switching between files and commands mounts a new palette with
  // fresh input and selection.
  if (mode) return <Palette key={mode} commands={paletteCommands()} findsFiles={mode === 'files'} />
  return own && <Palette key="own" commands={own} />
}

interface PaletteProps {
  commands: PaletteCommand[]
  /** Lists files until the user types ">". */
  findsFiles?: boolean
}

function Palette({ commands, findsFiles = false }: PaletteProps) {
  const [input, setInput] = useState(findsFiles ? '' : '>')
  const [at, setAt] = useState(0)
  const dialog = useRef<HTMLDialogElement>(null)
  const listId = useId()
  // Where `findsFiles` is false, deleting the ">" does not switch to files; the list stays one of
  // commands.
  const isForFiles = findsFiles && !input.startsWith('>')
  const query = input.replace(/^>/, '').trim()
  // "app.ts:12" splits into the name "app.ts" and the line "12", while "a:b" stays whole as a
  // name, because only digits may follow the colon. The pattern also fits an empty query.
  const [, name = '', line] = /^(.*?)(?::(\d*))?$/.exec(query)!
  const found = useFoundFiles(name, isForFiles)
  // Commands are matched against the whole query, so a colon in it stays part of the search.
  const entries = isForFiles ? fileEntries(found.files ?? [], Number(line)) : commandEntries(commands, query)

  // Closing the dialog before it is removed returns the focus to the element that had it.
  useLayoutEffect(() => {
    const element = dialog.current!
    element.showModal()
    return () => element.close()
  }, [])

  const type = (text: string) => {
    setInput(text)
    // The rows change with the text, so the selection returns to the first.
    setAt(0)
  }
  const choose = (entry: PaletteEntry | undefined) => {
    // Happens on Enter when the list is empty.
    if (!entry) return
    flushSync(closePalette) // returns the focus before the command opens something else
    void entry.run()
  }
  const complete = (entry: PaletteEntry | undefined) => {
    if (isForFiles || !entry) return
    setInput(`>${entry.label}`)
    // The full label may order the list differently, so the entry is looked up by its key to stay
    // selected.
    setAt(commandEntries(commands, entry.label).findIndex(({ key }) => key === entry.key))
  }
  const keys: Record<string, () => unknown> = {
    // In an empty list the inner minimum is -1, and the outer maximum turns that into 0. With
    // three entries, row 2 stays row 2.
    ArrowDown: () => setAt(Math.max(0, Math.min(at + 1, entries.length - 1))),
    ArrowUp: () => setAt(Math.max(0, at - 1)),
    // For files the row is taken from the list that `newest` resolves to, not from the one on
    // screen when the key was pressed.
    Enter: async () => choose(isForFiles ? fileEntries(await found.newest(), Number(line))[at] : entries[at]),
    Tab: () => complete(entries[at]),
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const act = keys[event.key]
    // While an input method is composing, Enter and the arrows belong to it and must not run or
    // move anything here.
    if (!act || isComposing(event)) return
    // Otherwise Tab would move the focus out of the input and the arrows would move its caret.
    event.preventDefault()
    void act()
  }

  return (
    <dialog
      ref={dialog}
      className="palette"
      aria-label="命令面板"
      closedby="any"
      data-commands="view:command-palette view:quick-open"
      onClose={closePalette}
    >
      <header>
        <Icon name={isForFiles ? 'Search' : 'Terminal'} size={16} />
        <input
          autoFocus
          role="combobox"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={entries[at] && `${listId}${at}`}
          placeholder={isForFiles ? '按文件名搜索（输入 > 使用命令）' : '输入命令名称…'}
          value={input}
          onChange={({ target }) => type(target.value)}
          onKeyDown={onKeyDown}
        />
        <Badge>{isForFiles ? '文件' : '命令'}</Badge>
      </header>
      <ul id={listId} role="listbox" aria-label={isForFiles ? '文件' : '命令'}>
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
      {entries.length === 0 && (!isForFiles || found.files) && <p>没有匹配结果</p>}
    </dialog>
  )
}

/**
 * Being one constant function, it is called when a row becomes the selected one, not at every
 * rendering. React passes null when the row loses the ref.
 */
const showRow = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'nearest' })
