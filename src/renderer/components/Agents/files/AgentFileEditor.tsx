/*
 * Lays out the editor for agent files: a toolbar, the file list, the text editor, a status bar and
 * two dialogs. These parts pass no data to each other but meet in the useAgentFiles store, which
 * the functions from openFile work on. Mounting loads the list and opens the requested file;
 * unmounting closes the open file and stops the language server for the agents' folder. Going back
 * first asks closeFile, and a refusal keeps the editor on screen.
 */
import { useEffect, useState } from 'react'
import { keysLabel } from '../../../../bridge/menuBar/menuKeys'
import { Icon } from '../../../theme/Icon'
import { Badge } from '../../controls/Badge'
import { Button } from '../../controls/buttons/Button'
import { workAreaRef } from '../../controls/layout/workAreas'
import { askIfSure } from '../../controls/overlays/ask'
import { AgentIcon } from '../../AgentEditor/AgentIcon'
import { lspStopWorkspace } from '../../LanguageClient/servers'
import { FileList } from './FileList'
import { FileStatus } from './FileStatus'
import { ImportDialog } from './ImportDialog'
import { NewFileDialog } from './NewFileDialog'
import { closeFile, deleteFile, openFile, saveFile } from './openFile'
import { TextEditor } from './TextEditor'
import { loadFiles, useAgentFiles } from './useAgentFiles'
import './agentFiles.css'

/**
 * Without a name, the editor starts with the list alone and nothing is opened.
 */
interface AgentFileEditorProps {
  /** The file to open first. */
  initialFileName?: string
  onClose(): void
}

/** An editor for the agents' files. */
export function AgentFileEditor({ initialFileName, onClose }: AgentFileEditorProps) {
  // One value for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'new' | 'import'>()
  // Selects a boolean and not the file itself, so this component doesn't render again when the
  // user merely switches files.
  const isOpen = useAgentFiles(({ open }) => open !== undefined)
  useEffect(() => {
    void loadFiles()
    if (initialFileName) void openFile(initialFileName)
    // A cleanup can't wait for a promise, so leave runs on by itself after the component is gone.
    // It also runs if initialFileName changes, before the new file is opened.
    return () => void leave()
  }, [initialFileName])
  useSaveKey()
  const close = async () => {
    // The parent removes the editor only if closeFile agrees. The cleanup above then calls
    // closeFile a second time through leave, so closing must also work when nothing is open any
    // more.
    if (await closeFile()) onClose()
  }
  return (
    <section ref={workAreaRef} className="agent-files" aria-label="智能体代码编辑器">
      <header>
        <Button kind="quiet" icon="ArrowLeft" title="返回智能体列表" onClick={close}>
          返回
        </Button>
        <h1>
          <Icon name="FileCode" size={14} />
          智能体代码编辑器
        </h1>
        <OpenFileBadge />
        <Button kind="quiet" icon="FilePlus" onClick={() => setDialog('new')}>
          新建
        </Button>
        <Button kind="quiet" icon="Download" title="从智能体列表导入" onClick={() => setDialog('import')}>
          导入
        </Button>
        <Button
          kind="quiet"
          icon="Trash2"
          className="agent-files-delete"
          disabled={!isOpen}
          onClick={askToDelete}
        >
          删除
        </Button>
        <SaveButton />
      </header>
      <div className="agent-files-body">
        <FileList />
        <TextEditor />
      </div>
      <FileStatus />
      {dialog === 'new' && <NewFileDialog onClose={() => setDialog(undefined)} />}
      {dialog === 'import' && <ImportDialog onClose={() => setDialog(undefined)} />}
    </section>
  )
}

async function leave(): Promise<void> {
  // Read before the wait, so the server is stopped for the folder that was in use when the editor
  // was left. If the file isn't closed, the server keeps running.
  const { agentsDir } = useAgentFiles.getState()
  if (await closeFile()) await lspStopWorkspace(agentsDir)
}

async function askToDelete(): Promise<void> {
  // The file is taken once, before the question. The one that the user confirms is therefore the
  // one deleted, even if another has been opened in the meantime. The agent itself stays.
  const { open } = useAgentFiles.getState()
  if (open && (await askIfSure(`确定删除 ${open.fileName}？`, '删除', '此操作不会删除智能体定义。')))
    await deleteFile(open)
}

/** Saves with Ctrl+S, wherever the focus is. */
function useSaveKey(): void {
  useEffect(() => {
    const save = (event: KeyboardEvent) => {
      const { ctrlKey, metaKey, key } = event
      // With Shift or Caps Lock the key arrives as "S", hence the lower case. Ctrl and Cmd are
      // both accepted on every platform.
      if (!(ctrlKey || metaKey) || key.toLowerCase() !== 's') return
      // Keeps the browser's own action for this shortcut from running.
      event.preventDefault()
      void saveFile()
    }
    window.addEventListener('keydown', save)
    return () => window.removeEventListener('keydown', save)
  }, [])
}

/**
 * Worked out once on loading, since the platform can't change while the app runs.
 */
const saveKeys = keysLabel('CmdOrCtrl+S', hostApi.platform === 'darwin')

function SaveButton() {
  // Three separate selectors, each giving a plain boolean, so typing renders the button again only
  // when one of them flips.
  const isOpen = useAgentFiles(({ open }) => open !== undefined)
  const isDirty = useAgentFiles(({ isDirty }) => isDirty)
  const isBusy = useAgentFiles(({ isBusy }) => isBusy)
  return (
    <Button
      kind={isDirty ? 'primary' : 'plain'}
      icon="Save"
      className="agent-files-save"
      data-dirty={isDirty || undefined}
      disabled={!isOpen || isBusy}
      onClick={saveFile}
    >
      {isDirty ? `保存 (${saveKeys})` : '已保存'}
    </Button>
  )
}

function OpenFileBadge() {
  const fileName = useAgentFiles(({ open }) => open?.fileName)
  // The icon and colour come from the file list, so the badge stays empty until the list has
  // loaded and contains the open file.
  const file = useAgentFiles(({ files }) => files?.find((file) => file.fileName === fileName))
  return (
    <span className="agent-files-open">
      {file && (
        <Badge title={file.fileName} style={{ color: file.color }}>
          <AgentIcon icon={file.icon} />
          <span>{file.fileName}</span>
        </Badge>
      )}
    </span>
  )
}
