/*
 * Draws the search form and keeps its input in the useSearch store, so that the fields, the
 * search, the replacing and the result list work on the same state. Finished changes to the query,
 * the switches and the file patterns go through changeSearch. Half-composed text, the replacement
 * text and the visibility of its field are set on the store directly. The result list is reached
 * by keyboard from the query field.
 */
import { useState, type KeyboardEvent } from 'react'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../../controls/buttons/Button'
import { isComposing, onEnter } from '../../controls/isComposing'
import { Spinner } from '../../controls/Spinner'
import { SideHeader } from '../layout/SideHeader'
import { replaceInAllFiles, undoReplace } from './replace'
import { SearchResults } from './SearchResults'
import { changeSearch, runWorkspaceSearch, useSearch, type SearchSettings } from './useSearch'
import './search.css'

/** The side bar's view that finds and replaces text in the open folder's files. */
export function SearchPanel() {
  // Undefined before there are results and 0 if nothing matches; the header shows no number in
  // either case.
  const count = useSearch(({ found }) => found?.hits.length)
  return (
    <div className="search">
      <SideHeader title="搜索">{Boolean(count) && <small>{count} 个结果</small>}</SideHeader>
      <form role="search" onSubmit={(event) => event.preventDefault()}>
        <Query />
        <Replacement />
        <Options />
      </form>
      <SearchResults />
    </div>
  )
}

/**
 * Used as a ref, so React calls it with the field when it is mounted and with null when it is
 * removed. It must stay outside the component: a function created in each render would be called
 * again each time and select the text while the user types.
 */
const beginTyping = (field: HTMLInputElement | null) => {
  field?.focus()
  field?.select()
}

function goToResults(event: KeyboardEvent): void {
  event.preventDefault()
  // Relies on the class names of the panel and the result list. If the list is not there, the
  // focus stays where it is.
  event.currentTarget.closest('.search')?.querySelector<HTMLElement>('.search-results')?.focus()
}

function Query() {
  const { query, isReplaceShown, isSearching, focusRequests } = useSearch()
  // While an input method is composing, as for Chinese, the text is only stored, because the field
  // shows what the store holds. The end of the composition then passes the whole text to
  // changeSearch.
  const type = (text: string, isUnfinished = false) =>
    isUnfinished ? useSearch.setState({ query: text }) : changeSearch({ query: text })
  const onKeyDown = (event: KeyboardEvent) => {
    // During composition these keys belong to the input method: Enter accepts a suggestion and
    // must not start a search.
    if (isComposing(event)) return
    if (event.key === 'Escape') useSearch.setState({ query: '' })
    // Escape has already emptied the query in the store at this point, so the search that follows
    // starts from an empty one.
    if (event.key === 'Escape' || event.key === 'Enter') void runWorkspaceSearch()
    if (event.key === 'ArrowDown') goToResults(event)
  }
  // The field's key is focusRequests, so a new value there replaces the input element, and
  // beginTyping focuses and selects it again.
  return (
    <div className="search-field">
      <Icon name="Search" size={14} />
      <input
        key={focusRequests}
        ref={beginTyping}
        aria-label="搜索"
        placeholder="搜索"
        spellCheck={false}
        value={query}
        onChange={({ target, nativeEvent }) => type(target.value, (nativeEvent as InputEvent).isComposing)}
        onCompositionEnd={({ currentTarget }) => type(currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {isSearching && <Spinner title="正在搜索" />}
      <IconButton
        icon="Replace"
        size={14}
        label="切换替换"
        aria-pressed={isReplaceShown}
        onClick={() => useSearch.setState({ isReplaceShown: !isReplaceShown })}
      />
    </div>
  )
}

function Replacement() {
  const { replaceText, isReplaceShown, isReplacing, canUndo, found } = useSearch()
  // Hiding the field keeps the replacement text, as it is in the store.
  if (!isReplaceShown) return null
  return (
    <div className="search-field">
      <Icon name="Pencil" size={14} />
      <input
        aria-label="替换"
        placeholder="替换"
        spellCheck={false}
        value={replaceText}
        onChange={({ target }) => useSearch.setState({ replaceText: target.value })}
        onKeyDown={onEnter(replaceInAllFiles)}
      />
      <IconButton
        icon="ReplaceAll"
        size={14}
        label="全部替换"
        disabled={!found?.hits.length || isReplacing}
        onClick={() => void replaceInAllFiles()}
      />
      {canUndo && (
        <IconButton icon="RotateCcw" size={14} label="撤销上次替换" onClick={() => void undoReplace()} />
      )}
    </div>
  )
}

/**
 * The names are keys of the search state. Because of `as const` they keep their literal types, so
 * that search[name] and changeSearch can be used with them.
 */
const switches = [
  { name: 'matchCase', sign: 'Aa', label: '区分大小写' },
  { name: 'matchWholeWord', sign: 'ab', label: '全字匹配' },
  { name: 'useRegex', sign: '.*', label: '使用正则表达式' },
] as const

const patterns = [
  { name: 'includePatterns', icon: 'Folder', label: '包含的文件', title: '包含的文件模式' },
  { name: 'excludePatterns', icon: 'Ban', label: '排除的文件', title: '排除的文件模式' },
] as const

function Options() {
  // Local to the component, unlike the settings, which stay in force while the options are folded
  // away.
  const [isOpen, setOpen] = useState(false)
  const search = useSearch()
  // Counts the switches alone: with matchCase and useRegex on it is 2, whatever the file patterns
  // contain. The button shows it so that active switches are noticed while folded.
  const count = switches.filter(({ name }) => search[name]).length
  const flip = (name: keyof SearchSettings) => changeSearch({ [name]: !search[name] })
  return (
    <>
      <button
        type="button"
        className="search-more"
        aria-expanded={isOpen}
        data-active={count > 0 || undefined}
        title={count > 0 ? `已启用 ${count} 项筛选（大小写 / 全字 / 正则）` : '更多选项'}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name="ChevronRight" size={12} />
        更多选项{count > 0 && `（已启用 ${count} 项）`}
      </button>
      {isOpen && (
        <div className="search-options">
          <p>
            {switches.map(({ name, sign, label }) => (
              <button
                key={name}
                type="button"
                title={label}
                aria-label={label}
                aria-pressed={search[name]}
                onClick={() => flip(name)}
              >
                {sign}
              </button>
            ))}
          </p>
          {patterns.map(({ name, icon, label, title }) => (
            <label key={name} className="search-field" title={title}>
              <Icon name={icon} size={14} />
              <input
                aria-label={label}
                placeholder={label}
                spellCheck={false}
                value={search[name]}
                onChange={({ target }) => changeSearch({ [name]: target.value })}
                onKeyDown={onEnter(runWorkspaceSearch)}
              />
            </label>
          ))}
        </div>
      )}
    </>
  )
}
