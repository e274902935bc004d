/*
 * Previews a generated document next to other content, with or without a header of actions. The
 * sheet prefers the HTML it was given, but falls back to text read from the file once the file's
 * size no longer matches. A hook watches the file and returns a version, which serves as a key to
 * read the text again after a change.
 */
import { useEffect, useState } from 'react'
import { isInFolder } from '../../../shared/isInFolder'
import type { AgentTask } from '../../stores/tasks/agentTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import { Icon } from '../../theme/Icon'
import { IconButton } from '../controls/buttons/Button'
import { openOutside } from '../controls/files/openOutside'
import { StreamingMarkdown } from '../Markdown/StreamingMarkdown'
import type { ShownDocument } from './besideEditor'
import { SaveToWorkspace } from './SaveToWorkspace'
import { WordPage } from './WordPage'
import './docxPreview.css'

interface DocxPreviewProps extends ShownDocument {
  /** The folder of the conversation. */
  workspacePath?: string
  onClose(): void
}

/** Shows a generated document beside the conversation. */
export function DocxPreview({ title, html, size, docxPath, workspacePath, onClose }: DocxPreviewProps) {
  // Saving is offered only if there is a workspace and the document lies outside it. The button's
  // key is the path, so a "saved" or "failed" state isn't carried over to another document.
  return (
    <aside className="docx-preview" aria-label="文档预览">
      <header>
        <Icon name="FileText" size={14} />
        <h2 title={docxPath}>{title}</h2>
        {isInFolder(docxPath, workspacePath) && <small>工作空间</small>}
        <span />
        {workspacePath && !isInFolder(docxPath, workspacePath) && (
          <SaveToWorkspace key={docxPath} path={docxPath} folder={workspacePath} />
        )}
        <IconButton icon="ExternalLink" label="在外部程序中打开" onClick={() => openOutside(docxPath)} />
        <IconButton icon="X" label="关闭预览" onClick={onClose} />
      </header>
      <DocumentSheet title={title} html={html} size={size} docxPath={docxPath} />
    </aside>
  )
}

/** The document without a header. If the file was changed after it was created, its current text is shown. */
export function DocumentSheet({ title, html, size, docxPath }: ShownDocument) {
  // Counts as unchanged until the first check is done, so that given HTML appears at once.
  const { version, isUnchanged = true } = useFileState(docxPath, size)
  return (
    <div className="docx-preview-body" key={docxPath}>
      {html && isUnchanged ? (
        <WordPage html={html} title={title} />
      ) : (
        <DocumentText key={version} path={docxPath} />
      )}
    </div>
  )
}

interface FileState {
  /** Changes when the file changes. */
  version?: string
  isUnchanged?: boolean
}

/**
 * Returns the file's current state. It is checked again when a
 * task changes the file, and when the window gets the focus.
 */
function useFileState(path: string, originalSize: number | undefined): FileState {
  // The path is stored with the result, so that a result for the previous document can be
  // recognised.
  const [found, setFound] = useState<FileState & { path?: string }>({})
  // An open change counts 1 and a resolved one 2, so the number differs after either event and the
  // effect below runs again.
  const changes = useTaskStore(({ tasks }) => countChanges(tasks, path))
  useEffect(() => {
    // Becomes false on cleanup, so that a slow answer for an earlier path or change can't
    // overwrite a newer one.
    let isWanted = true
    const readState = async () => {
      const file = await hostApi.fsBridge.stat(path)
      // An answer without a size is ignored, and the last known state stays.
      if (!isWanted || !('size' in file)) return
      // Only the size is compared. Without an original size the HTML is taken as current.
      const isUnchanged = originalSize === undefined || file.size === originalSize
      // Includes the number of changes, so the version differs after a change in a task even if
      // the modification time is the same.
      setFound({ path, version: `${file.mtime} ${changes}`, isUnchanged })
    }
    const handleFocus = () => void readState()
    handleFocus()
    window.addEventListener('focus', handleFocus)
    return () => {
      isWanted = false
      window.removeEventListener('focus', handleFocus)
    }
  }, [path, originalSize, changes])
  // After a switch to another document, the old result is dropped until the new file has been
  // checked.
  return found.path === path ? found : {}
}

/** Returns a number that grows with each change and each undo. */
const countChanges = (tasks: readonly AgentTask[], path: string): number =>
  tasks
    .flatMap(({ fileChanges = [] }) => fileChanges)
    .reduce((sum, { filePath, resolved }) => (filePath === path ? sum + (resolved ? 2 : 1) : sum), 0)

function DocumentText({ path }: { path: string }) {
  // Undefined while the file is being read, which shows nothing. A failed reading gives an empty
  // string and so the same notice as an empty document.
  const [text, setText] = useState<string>()
  useEffect(() => {
    let isWanted = true
    void hostApi.artifact.readText(path).then((read) => {
      if (isWanted) setText(read.success ? read.data : '')
    })
    return () => void (isWanted = false)
  }, [path])
  if (text === undefined) return null
  if (!text.trim()) return <p className="docx-preview-none">暂无文档预览</p>
  return (
    <article className="docx-preview-sheet" data-theme="light">
      <StreamingMarkdown text={text} />
    </article>
  )
}
