/*
 * Builds the table through which a command id leads to the code that carries it out, and keeps no
 * state of its own. Small wrappers turn actions into commands: they look up the active tab or the
 * open folder when the command runs, not when the table is built, and do nothing more than perhaps
 * show a toast if it is missing. `file:open-folder` and `file:open` open a given path directly,
 * and without one ask through a dialog. The commands that open a file dialog pass through
 * `withoutEditorFocus`, which waits for the promise that its action returns.
 */
import { showToast } from '../../controls/overlays/Toast'
import type { MenuCommand } from '../../controls/menuBar/useMenuCommands'
import { MENU_ACTION_MAP, runEditorAction } from '../editor/editorActions'
import { goBack, goForward, goToLastEdit } from '../editor/navigationHistory'
import { closeWorkspace, folderPath, openFolder, openFolderDialog } from '../folder/useFolder'
import { commit } from '../git/actions/commits'
import { initRepository, pull, push } from '../git/actions/remotes'
import { stageAll, unstageAll } from '../git/actions/staging'
import { refreshGit } from '../git/useGit'
import { startOrContinue, toggleBreakpointHere } from '../debugging/debugCommands'
import {
  continueDebugging,
  pauseDebugging,
  restartDebugging,
  stepInto,
  stepOut,
  stepOver,
  stopDebugging,
} from '../debugging/debugging'
import { addConfig, openLaunchFile } from '../debugging/launchConfigs'
import {
  showBottomTab,
  showSidebarView,
  togglePalette,
  toggleBottom,
  toggleSidebar,
  type PaletteMode,
} from '../layout/useLayout'
import { previewPage } from '../panels/webviews'
import { toggleAutoSave } from '../tabs/autoSave'
import { reopenClosedFile, requestCloseTab } from '../tabs/closeTabs'
import { openUntitledTab } from '../tabs/newFile'
import { openFileDialog, openPathInTab } from '../tabs/openFile'
import { saveAllTabs, saveTab, saveTabAs } from '../tabs/saveTab'
import { showSearch } from '../search/showSearch'
import { runCurrentFile, runPackageTask } from '../terminals/run'
import { createTerminal, toggleSplit } from '../terminals/terminals'
import { useTabs, type SplitMode } from '../tabs/useTabs'
import { showAndFocus, toggleTerminal, withoutEditorFocus } from './focus'

/**
 * Turns the map of menu ids to editor actions into functions. The table spreads them first, so an
 * entry written there with the same id replaces the one from here.
 */
const editorCommands = Object.fromEntries(
  Object.entries(MENU_ACTION_MAP).map(([id, action]) => [id, () => runEditorAction(action)]),
)

/**
 * Wraps an action that needs a tab id, so that it can stand in the table as a command without
 * arguments.
 */
const withActiveTab = (act: (id: string) => unknown) => () => {
  const { activeTabId } = useTabs.getState()
  // The result is passed on because `file:save-as` is wrapped in `withoutEditorFocus`. If the
  // promise were dropped here, the focus would return to the editor before the action had
  // finished.
  return activeTabId ? act(activeTabId) : undefined
}
/** The palette is part of the page that shows an open folder. */
const palette = (mode: PaletteMode) => () => {
  // Without a folder the command does nothing and shows no message.
  if (folderPath()) togglePalette(mode)
}
/** Terminals start in the open folder, so these commands need one. */
const inTerminalPanel = (act: () => Promise<unknown>) => () => {
  // This comes first, so that the bottom panel doesn't open when no terminal can start.
  if (!folderPath()) return showToast('请先打开一个文件夹')
  // The panel is shown before the action runs, and stays open even if the action fails.
  showBottomTab('terminal')
  return act()
}
/**
 * `setState` merges, so changing the split leaves the open tabs and the active one as they are.
 * The mode is fixed when the table is built: `split('none')` returns the command that ends the
 * split.
 */
const split = (splitMode: SplitMode) => () => useTabs.setState({ splitMode })

/** The editor's commands, by the ids that the menu bar sends. The command palette offers most of them too. */
export const EDITOR_COMMANDS = {
  ...editorCommands,
  // A recently opened folder or file is passed with its path.
  'file:open-folder': ({ path, name }: Record<string, unknown> = {}) =>
    path ? openFolder({ path: String(path), name: String(name) }) : withoutEditorFocus(openFolderDialog)(),
  'file:new': () => openUntitledTab(),
  'file:open': ({ path, name }: Record<string, unknown> = {}) =>
    path ? openPathInTab(String(path), String(name)) : withoutEditorFocus(openFileDialog)(),
  'file:save': withActiveTab(saveTab),
  'file:save-as': withoutEditorFocus(withActiveTab(saveTabAs)),
  'file:save-all': saveAllTabs,
  'file:toggle-auto-save': toggleAutoSave,
  'file:close': withActiveTab(requestCloseTab),
  'file:reopen': reopenClosedFile,
  'file:close-workspace': closeWorkspace,
  'go:back': goBack,
  'go:forward': goForward,
  'go:last-edit': goToLastEdit,
  'go:symbol-in-workspace': palette('symbols'),
  'view:explorer': showAndFocus(() => showSidebarView('explorer'), '.explorer [role="tree"]'),
  'view:search': () => showSearch(),
  'edit:find-in-files': () => showSearch(),
  'edit:replace-in-files': () => showSearch({ replace: true }),
  'view:scm': showAndFocus(() => showSidebarView('scm'), '.git-commit-box textarea'),
  'view:run': () => showSidebarView('run'),
  'view:extensions': () => showSidebarView('extensions'),
  'window:toggle-sidebar': toggleSidebar,
  'view:problems': () => showBottomTab('problems'),
  'view:output': () => showBottomTab('output'),
  'view:debug-console': () => showBottomTab('debug-console'),
  'view:terminal': toggleTerminal,
  'view:toggle-panel': toggleBottom,
  'view:command-palette': palette('commands'),
  'view:quick-open': palette('files'),
  'git:refresh': refreshGit,
  'git:stage-all': stageAll,
  'git:unstage-all': unstageAll,
  'git:commit': commit,
  'git:pull': pull,
  'git:push': push,
  'git:init': initRepository,
  'terminal:new': inTerminalPanel(createTerminal),
  'terminal:split': inTerminalPanel(toggleSplit),
  'run:start': () => startOrContinue(),
  'run:without-debug': () => startOrContinue({ inspect: false }),
  'run:stop': stopDebugging,
  'run:restart': restartDebugging,
  'run:continue': continueDebugging,
  'run:pause': pauseDebugging,
  'run:step-over': stepOver,
  'run:step-into': stepInto,
  'run:step-out': stepOut,
  'run:toggle-breakpoint': toggleBreakpointHere,
  'run:add-config': addConfig,
  'run:open-configs': openLaunchFile,
  'terminal:run-task': runPackageTask,
  'run:current-file': runCurrentFile,
  'view:web-preview': previewPage,
  'window:split-none': split('none'),
  'window:split-vertical': split('vertical'),
  'window:split-horizontal': split('horizontal'),
} satisfies Record<string, MenuCommand>
