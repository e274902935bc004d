import { useState } from 'react'
import type { FolderContent } from '../../../../shared/hostApi/workspace'
import { Button } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/files/FileIcon'
import { showInFolder } from '../../controls/files/openOutside'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { showToast } from '../../controls/overlays/Toast'
import { areHiddenShown } from '../folder/hiddenFiles'
import { revealInExplorer } from '../explorer/reveal'
import { parentOf, pathFrom, pathIn } from '../../../fileTypes/paths'
import { folderPath, useFolder } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import { useActiveTab } from '../tabs/useTabs'
import './breadcrumbs.css'
import { segmentsOf, type Segment } from './segments'

/** Shows the path of the active file. Each folder in it opens a menu with its siblings. */
export function Breadcrumbs() {
  const folder = useFolder(({ folder }) => folder?.path)
  const path = useActiveTab()?.path
  if (!folder || !path) return null
  return (
    <nav className="breadcrumbs" aria-label="文件位置">
      {segmentsOf(path, folder).map((segment) =>
        segment.isFile ? (
          <FileSegment key={segment.path} {...segment} />
        ) : (
          <FolderSegment key={segment.path} {...segment} />
        ),
      )}
    </nav>
  )
}

function FileSegment({ name, path }: Segment) {
  return (
    <Button kind="quiet" title={`${path}（点击在资源管理器中定位）`} onClick={() => void reveal(path)}>
      <FileIcon name={name} size={13} />
      <span>{name}</span>
    </Button>
  )
}

/** A longer menu would make the page slow. */
const MAX_SHOWN = 200
const nothing: FolderContent = { folders: [], files: [] }

/** Opens a menu with the files and folders beside this one. */
function FolderSegment({ name, path }: Segment) {
  const [{ folders, files }, setContent] = useState(nothing)
  const parent = parentOf(path)
  const read = () =>
    readSiblings(parent, name).then(setContent, (error: Error) => showToast(`❌ ${error.message}`))
  const entries = [...folders, ...files]
  const entry = (name: string, index: number) => {
    const isFolder = index < folders.length
    return (
      <MenuItem
        key={name}
        mark={<FileIcon name={name} size={13} isFolder={isFolder} />}
        label={name}
        value={isFolder ? '目录' : undefined}
        onChoose={() => void (isFolder ? reveal : openPathInTab)(pathIn(parent, name))}
      />
    )
  }
  return (
    <MenuButton
      kind="quiet"
      title={`${path}（点击选择同级）`}
      menuClass="breadcrumbs-menu"
      onOpen={() => void read()}
      menu={
        <>
          {entries.slice(0, MAX_SHOWN).map(entry)}
          {entries.length > MAX_SHOWN && (
            <MenuItem
              label={`还有 ${entries.length - MAX_SHOWN} 项，在资源管理器中查看`}
              onChoose={() => void reveal(path)}
            />
          )}
        </>
      }
    >
      <FileIcon name={name} size={13} isFolder />
      {name}
    </MenuButton>
  )
}

/** Lists a folder's siblings. If the folder itself is a hidden one, hidden siblings are listed too. */
async function readSiblings(parent: string, name: string): Promise<FolderContent> {
  const content = await hostApi.workspace.listFolder(parent, areHiddenShown())
  if ('error' in content) throw new Error(content.error)
  if (content.folders.includes(name)) return content
  const whole = await hostApi.workspace.listFolder(parent, true)
  return 'error' in whole ? content : whole
}

/** Shows an entry in the explorer, or in the system's file manager if it lies outside the open folder. */
const reveal = (path: string): Promise<void> =>
  pathFrom(folderPath() ?? '', path) === null ? showInFolder(path) : revealInExplorer(path)
