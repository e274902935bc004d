/*
 * Draws the status bar from several stores, each small component subscribing to just what it
 * shows. The active tab decides the language, the format menus and the file name, while the
 * cursor, the running configuration and the bottom panel come from stores of their own. Menu
 * choices and buttons call straight into those modules, and the new values return through the
 * subscriptions.
 */
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../../controls/buttons/Button'
import { MenuItem } from '../../controls/overlays/Menu'
import { startDebugging } from '../debugging/debugging'
import { useLaunchConfigs } from '../debugging/launchConfigs'
import { useDebug } from '../debugging/useDebug'
import { refreshTree } from '../explorer/tree/useTree'
import { BranchStatus } from '../git/BranchStatus'
import { refreshGit } from '../git/useGit'
import { ProblemStatus } from '../language/problems/ProblemStatus'
import { usePlaces } from '../tabs/places'
import { useActiveTab, type EditorTab } from '../tabs/useTabs'
import { BOTTOM_PANEL_TABS } from './bottomTabs'
import { INDENTATIONS, indentationOf, LINE_ENDINGS, useModelFormat } from './modelFormat'
import { StatusMenu } from './StatusMenu'
import { useLayout } from './useLayout'
import './statusBar.css'

/** One line under everything: where one is, and how the text is written. */
export function StatusBar() {
  const tab = useActiveTab()
  // Without an active tab the empty string leads to "Plain Text" below, the format menus are left
  // out and the last item says "就绪".
  const language = tab?.language ?? ''
  return (
    <footer className="status-bar">
      <BranchStatus />
      <IconButton
        className="status-item"
        icon="RefreshCw"
        size={12}
        label="刷新工作区"
        onClick={refreshWorkspace}
      />
      <ProblemStatus />
      <ClearStatus />
      <span className="status-rest" />
      <CursorStatus />
      {tab && <FormatStatus {...tab} />}
      <span title="语言模式">{language ? capitalized(language) : 'Plain Text'}</span>
      <DebugStatus />
      <span>{tab?.path ? fileNameOf(tab.path) : '就绪'}</span>
    </footer>
  )
}

/**
 * Needs a text of at least one character, which the caller checks first: "python" gives "Python".
 */
const capitalized = (text: string) => text[0]!.toUpperCase() + text.slice(1)

function CursorStatus() {
  const { line, column } = usePlaces(({ cursor }) => cursor)
  return (
    <span title="行, 列">
      Ln {line}, Col {column}
    </span>
  )
}

/**
 * Neither waits for the other. Clicking repeatedly doesn't pile up readings of git, because
 * `refreshGit` lets all that ask meanwhile share the next one.
 */
const refreshWorkspace = () => {
  void refreshTree()
  void refreshGit()
}

/** Empties what stands in front under the editor. */
function ClearStatus() {
  // Gives false while the panel is hidden, which matches no tab id, so the button disappears
  // together with the panel.
  const shownId = useLayout(({ bottomTab, isBottomShown }) => isBottomShown && bottomTab)
  const tab = BOTTOM_PANEL_TABS.find(({ id }) => id === shownId)
  // Tabs that bring no `clear` of their own get no button.
  if (!tab?.clear) return null
  return (
    <IconButton
      className="status-item"
      icon="Eraser"
      size={12}
      label={`清空${tab.label}`}
      onClick={() => tab.clear?.()}
    />
  )
}

/** Starts a configuration, or says which one runs. */
function DebugStatus() {
  // A running configuration only changes the label and the title; the menu goes on offering all
  // configurations.
  const running = useDebug(({ config }) => config)
  const { configs } = useLaunchConfigs()
  const title = running ? `调试中: ${running.name}` : '选择并启动调试配置'
  const label = (
    <>
      <Icon name="Bug" size={12} /> {running?.name || '调试'}
    </>
  )
  // Names may occur twice among the configurations, so the keys of the items below also contain
  // the position.
  return (
    <StatusMenu label={label} title={title}>
      <h3>启动调试配置</h3>
      {configs.length === 0 && <p>无可用配置</p>}
      {configs.map((config, at) => (
        <MenuItem
          key={`${at} ${config.name}`}
          label={config.name}
          onChoose={() => void startDebugging(config)}
        />
      ))}
    </StatusMenu>
  )
}

/** Nothing for a tab without a text. */
function FormatStatus({ id, encoding = 'UTF-8' }: EditorTab) {
  const format = useModelFormat(id)
  // The hook has to run before this return, as React expects the same hooks at each rendering.
  if (!format) return null
  // `indentation` is a label in the form that `indentationOf` returns, so the current choice is
  // found by comparing the two strings.
  const { indentation, lineEnding, setIndentation, convertIndentation, setLineEnding } = format
  return (
    <>
      <StatusMenu label={indentation} title="选择缩进方式">
        <h3>缩进方式</h3>
        {INDENTATIONS.map((choice) => (
          <MenuItem
            key={indentationOf(choice)}
            label={indentationOf(choice)}
            isCurrent={indentationOf(choice) === indentation}
            onChoose={() => setIndentation(choice)}
          />
        ))}
        <h3>使用空格缩进转换</h3>
        <MenuItem label="将缩进转换为空格" onChoose={() => convertIndentation('spaces')} />
        <MenuItem label="将缩进转换为制表符" onChoose={() => convertIndentation('tabs')} />
      </StatusMenu>
      <span title="编码">{encoding}</span>
      <StatusMenu label={lineEnding} title="选择行尾序列">
        <h3>选择行尾序列</h3>
        {LINE_ENDINGS.map((choice) => (
          <MenuItem
            key={choice}
            label={choice}
            isCurrent={choice === lineEnding}
            onChoose={() => setLineEnding(choice)}
          />
        ))}
      </StatusMenu>
    </>
  )
}
