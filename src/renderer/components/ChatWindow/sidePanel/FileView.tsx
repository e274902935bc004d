/*
 * Shows one file under a header of actions that work on its path. A docx file goes straight to
 * DocumentSheet with the data carried by the ShownFile; for other files, Content asks
 * useFileContent and picks a display by the kind of the result, not by the extension. If no kind
 * matches, a card offers to open the file outside the app.
 */
import { isInFolder } from '../../../../shared/isInFolder'
import { isReadableDocument } from '../../../../shared/isReadableDocument'
import { fileExtensionOf, isWebPageFile } from '../../../fileTypes/fileTypes'
import { artifactTypeLabel } from '../../../fileTypes/artifactTypeLabel'
import { isInOutputFolder } from '../../../fileTypes/paths'
import { Button, IconButton } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/files/FileIcon'
import { openOutside, showInFolder } from '../../controls/files/openOutside'
import { PlainIfBroken } from '../../controls/PlainIfBroken'
import { DocumentSheet } from '../../Documents/DocxPreview'
import { SaveToWorkspace } from '../../Documents/SaveToWorkspace'
import { SourceText } from '../../Markdown/code/CodeBlock'
import { StreamingMarkdown } from '../../Markdown/StreamingMarkdown'
import { previewPage, type ShownFile } from '../state/sidePanel'
import { useFileContent } from './useFileContent'
import './fileView.css'

/**
 * Content needs only the path and name of the file; html and size are used for docx files alone.
 */
interface FileViewProps {
  file: ShownFile
  conversationId: string
  /** The conversation's folder. */
  folder?: string
  /**
   * Called by the back button. The view holds no state for being open, so the owner has to remove
   * it.
   */
  onBack(): void
}

/** Shows the current content of one file in place of the list. */
export function FileView({ file, conversationId, folder, onBack }: FileViewProps) {
  // The save button needs a conversation folder. It is offered for a file outside that folder, and
  // also for one in an output folder, even if that lies inside.
  const { path, name, html, size } = file
  // Taken from the name, not the path. It selects the docx view and keeps the text-only note away
  // from PDF files.
  const extension = fileExtensionOf(name)
  return (
    <section className="file-view" aria-label={name}>
      <header>
        <IconButton icon="ArrowLeft" label="返回列表" onClick={onBack} />
        <FileIcon name={name} size={15} />
        <h2 title={path}>{name}</h2>
        {folder && (!isInFolder(path, folder) || isInOutputFolder(path)) && (
          <SaveToWorkspace path={path} folder={folder} />
        )}
        {isWebPageFile(name) && (
          <IconButton icon="Globe" label="预览网页" onClick={() => previewPage(path)} />
        )}
        <IconButton icon="FolderOpen" label="打开所在文件夹" onClick={() => void showInFolder(path)} />
        <IconButton icon="ExternalLink" label="用系统程序打开" onClick={() => void openOutside(path)} />
      </header>
      {extension !== 'pdf' && isReadableDocument(name) && (
        <p className="file-note">
          只显示文字，版式请用「打开」
          <Button kind="quiet" onClick={() => void openOutside(path)}>
            打开
          </Button>
        </p>
      )}
      {extension === 'docx' ? (
        <DocumentSheet title={name} html={html} size={size} docxPath={path} />
      ) : (
        <Content path={path} name={name} conversationId={conversationId} />
      )}
    </section>
  )
}

/**
 * Derived from the types above, so that a change to the path, name or conversation id there
 * carries over.
 */
type ContentProps = Pick<FileViewProps, 'conversationId'> & Pick<ShownFile, 'path' | 'name'>

function Content({ path, name, conversationId }: ContentProps) {
  // Called before any return, as React requires hooks to run in the same order on each render.
  const content = useFileContent(path, name, conversationId)
  // Until the hook has a result, the area under the header stays empty.
  if (!content) return null
  // For text, this decides between rendered Markdown and source text, where it also serves as the
  // language.
  const extension = fileExtensionOf(name)
  if (content.kind === 'picture')
    return (
      <div className="file-picture">
        <img src={content.address} alt={name} />
      </div>
    )
  // The fragment after # is an instruction to the PDF viewer to fit the page to the width; it does
  // not change which file is loaded.
  if (content.kind === 'pages')
    // oxlint-disable-next-line react/iframe-missing-sandbox -- browsers don't show PDF files in a sandboxed frame
    return <iframe className="file-pages" src={`${content.address}#view=FitH`} title={name} />
  // A document's text is rendered as Markdown whatever its extension. The tabIndex lets the
  // keyboard reach and scroll the area.
  if (content.kind === 'document')
    return (
      <div className="file-text file-document" tabIndex={0}>
        <StreamingMarkdown text={content.text} />
      </div>
    )
  // PlainIfBroken gets the same text as its children.
  if (content.kind === 'text')
    return (
      <div className="file-text" tabIndex={0}>
        <PlainIfBroken text={content.text}>
          {/^(?:md|markdown)$/.test(extension) ? (
            <StreamingMarkdown text={content.text} />
          ) : (
            <SourceText text={content.text} language={extension} />
          )}
        </PlainIfBroken>
      </div>
    )
  // Reached for the remaining kinds. The card gives the reason if there is one, otherwise the
  // label of the file type.
  return (
    <div className="file-card">
      <FileIcon name={name} size={40} />
      <strong>{name}</strong>
      <small>{content.reason ?? artifactTypeLabel(extension)}</small>
      <footer>
        <Button kind="primary" onClick={() => void openOutside(path)}>
          打开文件
        </Button>
        <Button onClick={() => void showInFolder(path)}>显示在文件夹</Button>
      </footer>
    </div>
  )
}
