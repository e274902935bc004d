/*
 * Draws a folder as a tree that is read level by level: Entries lists one folder and draws a
 * Folder for each subfolder, which mounts another Entries once it is opened. Clicking a file puts
 * it into the side panel's state, and FilesTab then shows it in a FileView. The tree is only
 * hidden meanwhile, not unmounted, so the opened folders are still open on return.
 */
import { useState, type KeyboardEvent } from 'react'
import { failure } from '../../../../shared/result'
import { pathIn } from '../../../fileTypes/paths'
import { FileIcon } from '../../controls/files/FileIcon'
import { moveFocus } from '../../controls/lists/moveFocus'
import { EmptyState } from '../../controls/lists/EmptyState'
import { backToList, readFile, useSidePanel } from '../state/sidePanel'
import { LongList } from '../../controls/LongList'
import { FileView } from './FileView'
import { useOnDisk } from './useOnDisk'

/**
 * Passed to LongList as the number of entries to draw at once, for each folder separately.
 */
const ENTRIES_AT_ONCE = 300

interface FilesTabProps {
  conversationId: string
  folder?: string
}

/** Shows the files in the conversation's folder as a tree. */
export function FilesTab({ conversationId, folder }: FilesTabProps) {
  const shown = useSidePanel(({ shown }) => shown.files)
  if (!folder)
    return <EmptyState icon="FolderOpen" title="暂无文件" hint="为对话选择文件夹后，可以在这里查看文件" />
  return (
    <>
      {shown && (
        <FileView
          key={shown.path}
          file={shown}
          conversationId={conversationId}
          folder={folder}
          onBack={() => backToList('files')}
        />
      )}
      <div
        className="side-list side-tree"
        role="tree"
        aria-label="工作空间"
        hidden={shown !== undefined}
        onKeyDown={onTreeKey}
      >
        <Entries folder={folder} conversationId={conversationId} depth={0} />
      </div>
    </>
  )
}

/** Handles the arrow keys: up and down move between entries, right and left expand and collapse a folder. */
function onTreeKey(event: KeyboardEvent<HTMLElement>): void {
  // Maps a key to the aria-expanded value an entry must have for the key to act: right acts on a
  // collapsed folder, left on an expanded one. Other keys go to moveFocus.
  const toggled = { ArrowRight: 'false', ArrowLeft: 'true' }[event.key]
  if (!toggled) return moveFocus(event, '[role="treeitem"]')
  const entry = event.target as HTMLElement
  // Files have no aria-expanded, so nothing matches and the key does nothing. For folders, the
  // click runs the button's own handler, which keeps isOpen the single source of the state.
  if (entry.ariaExpanded === toggled) entry.click()
}

interface EntriesProps {
  folder: string
  conversationId: string
  depth: number
}

function Entries({ folder, conversationId, depth }: EntriesProps) {
  // A rejected listing is turned into a value by failure, so it can be shown in place of the
  // entries.
  const content = useOnDisk(folder, conversationId, () => hostApi.workspace.listFolder(folder).catch(failure))
  if (!content) return null
  if ('error' in content) return <p role="alert">{content.error}</p>
  const { folders, files } = content
  // Folders must come first, because the position alone tells the two apart below: with 2 folders
  // and 3 files, positions 0 and 1 are folders and 2 to 4 are files.
  const names = [...folders, ...files]
  if (names.length === 0) return <p style={indentOf(depth)}>暂无文件</p>
  return (
    <LongList items={names} atOnce={ENTRIES_AT_ONCE} unit="项">
      {(name, at) => {
        const path = pathIn(folder, name)
        return at < folders.length ? (
          <Folder key={path} name={name} path={path} conversationId={conversationId} depth={depth} />
        ) : (
          <button
            key={path}
            type="button"
            role="treeitem"
            aria-level={depth + 1}
            title={path}
            style={indentOf(depth)}
            onClick={() => readFile('files', { path, name })}
          >
            <FileIcon name={name} size={15} />
            <span>{name}</span>
          </button>
        )
      }}
    </LongList>
  )
}

interface FolderProps extends Omit<EntriesProps, 'folder'> {
  name: string
  path: string
}

function Folder({ name, path, conversationId, depth }: FolderProps) {
  // Collapsing unmounts the entries below, so subfolders are collapsed again when this one is
  // reopened.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <button
        type="button"
        role="treeitem"
        aria-level={depth + 1}
        aria-expanded={isOpen}
        title={path}
        style={indentOf(depth)}
        onClick={() => setOpen(!isOpen)}
      >
        <FileIcon name={name} size={15} isFolder isOpen={isOpen} />
        <span>{name}</span>
      </button>
      {isOpen && <Entries folder={path} conversationId={conversationId} depth={depth + 1} />}
    </>
  )
}

/**
 * The top level is indented by 8 pixels and each further level by 14, so depth 2 gives 36.
 */
const indentOf = (depth: number) => ({ paddingLeft: 8 + depth * 14 })
