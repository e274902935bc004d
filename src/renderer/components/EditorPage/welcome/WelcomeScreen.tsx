/*
 * Draws the start page of an open folder: actions to begin with, the folder's name and path, and a
 * list of shortcuts. A new file is named in NewFileDialog, which local state shows and hides,
 * while the other two actions call the file and folder dialogs directly. Shortcuts are written in
 * one form for all platforms, and Keys turns them into labels.
 */
import { useState } from 'react'
import { keysLabel } from '../../../../bridge/menuBar/menuKeys'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import { openFolderDialog } from '../folder/useFolder'
import { openFileDialog } from '../tabs/openFile'
import { NewFileDialog } from './NewFileDialog'
import './welcome.css'

/**
 * Nothing here binds these keys, so an entry must be changed together with the shortcut it
 * describes. The labels are also React keys and must differ.
 */
const KEYS = [
  ['打开文件', 'CmdOrCtrl+O'],
  ['保存', 'CmdOrCtrl+S'],
  ['查找', 'CmdOrCtrl+F'],
  ['全局搜索', 'CmdOrCtrl+Shift+F'],
  ['切换侧栏', 'CmdOrCtrl+B'],
  ['集成终端', 'CmdOrCtrl+J'],
] as const

/** Shown instead of the editor while no file is open. */
export function WelcomeScreen({ folder: { path, name } }: { folder: Workspace }) {
  const [isNaming, setNaming] = useState(false)
  // Lives here because the dialog is unmounted while isNaming is false. Creating a file empties it
  // through onType.
  const [newName, setNewName] = useState('') // kept when the dialog is cancelled
  return (
    <>
      <div className="welcome">
        <header>
          <h1>
            Quo<b>rvel</b>
          </h1>
          <p>
            <Icon name="Folder" size={14} /> {name || '未打开工作区'}
          </p>
        </header>
        <div className="welcome-columns">
          <section>
            <h2>开始</h2>
            <Start icon="FilePlus" label="新建文件" keys="CmdOrCtrl+N" onClick={() => setNaming(true)} />
            <Start
              icon="FileText"
              label="打开文件…"
              keys="CmdOrCtrl+O"
              onClick={() => void openFileDialog()}
            />
            <Start icon="FolderOpen" label="打开文件夹…" onClick={() => void openFolderDialog()} />
          </section>
          <section>
            <h2>当前工作区</h2>
            <div className="welcome-folder" title={path}>
              <Icon name="Folder" size={18} />
              <strong>{name || '未命名工作区'}</strong>
              <small>{path}</small>
            </div>
          </section>
          <section>
            <h2>快捷键</h2>
            <dl>
              {KEYS.map(([label, keys]) => (
                <div key={label}>
                  <dt>{label}</dt>
                  <dd>
                    <Keys keys={keys} />
                  </dd>
                </div>
              ))}
            </dl>
          </section>
        </div>
      </div>
      {isNaming && (
        <NewFileDialog folder={path} name={newName} onType={setNewName} onClose={() => setNaming(false)} />
      )}
    </>
  )
}

/**
 * The keys are only displayed; an action without them, such as opening a folder, gets no key
 * label.
 */
interface StartProps {
  icon: IconName
  label: string
  keys?: string
  onClick(): void
}

const Start = ({ icon, label, keys, onClick }: StartProps) => (
  <button type="button" onClick={onClick}>
    <Icon name={icon} size={16} />
    <span>{label}</span>
    {keys && <Keys keys={keys} />}
  </button>
)

/**
 * The flag tells keysLabel whether the platform is macOS, since CmdOrCtrl stands for a different
 * key there.
 */
const Keys = ({ keys }: { keys: string }) => <kbd>{keysLabel(keys, hostApi.platform === 'darwin')}</kbd>
