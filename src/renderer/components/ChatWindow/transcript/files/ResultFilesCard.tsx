/*
 * Lists the files a task has produced, with a summary above them if a result text is given. Each
 * path is first mapped to the file's current place, and keys, labels and buttons below use that
 * mapped path. For each file shownBeside decides whether the side panel can show it, which sets
 * what a press on the row does and whether there is an extra button.
 */
import type { GeneratedFile } from '../../../../../shared/agent/work'
import { isReadableDocument } from '../../../../../shared/isReadableDocument'
import { formatNumber } from '../../../../../shared/text/formatNumber'
import { fileKindForName, isWebPageFile } from '../../../../fileTypes/fileTypes'
import { useArtifactPlaces } from '../../../../stores/artifacts/artifactPlaces'
import { Icon } from '../../../../theme/Icon'
import { Button } from '../../../controls/buttons/Button'
import { openOutside, showInFolder } from '../../../controls/files/openOutside'
import { ListRow } from '../../../controls/lists/ListRow'
import { previewPage, readFile } from '../../state/sidePanel'
import { LongList } from '../../../controls/LongList'
import { Counts } from '../../../Diff/DiffView'
import { FileLangBadge } from './FileLangBadge'
import { folderLabel } from './folderLabel'
import { resultFigures } from './resultFigures'

const FILES_AT_ONCE = 6

interface ResultFilesCardProps {
  files: readonly GeneratedFile[]
  /** The folder in which the task has worked. */
  folder?: string
  /** The result text of a completed task, from which the summary is taken. */
  result?: string
}

/** Lists the created files. They open in the side panel if it can show them, else in the system's default program. */
export function ResultFilesCard({ files: made, folder, result }: ResultFilesCardProps) {
  const currentPath = useArtifactPlaces()
  // Copies each entry rather than changing it, since the files belong to the caller.
  const files = made.map((file) => ({ ...file, path: currentPath(file.path) }))
  if (files.length === 0) return null
  return (
    <section className="result-files">
      {result !== undefined && <ResultSummary files={files} result={result} />}
      <ul className="run-files">
        <LongList items={files} atOnce={FILES_AT_ONCE} unit="个文件">
          {(file) => (
            <li key={file.path}>
              <ResultFile file={file} folder={folder} onOpen={() => openOutside(file.path)} />
            </li>
          )}
        </LongList>
      </ul>
    </section>
  )
}

/**
 * onOpen opens the file outside the app; the row falls back to it when the side panel can't show
 * the file.
 */
interface ResultFileProps {
  file: GeneratedFile
  folder?: string
  onOpen(): void
}

function ResultFile({ file, folder, onOpen }: ResultFileProps) {
  const { path, name, type, changeType, addedLines, removedLines, docSummary } = file
  // The row and the extra button share this one action, while the open button always uses onOpen.
  const beside = shownBeside(file)
  // Everything but 'added' is labelled as modified, a missing changeType included. For a new file
  // the removed lines are not passed on.
  const isNew = changeType === 'added'
  return (
    <ListRow
      mark={<FileLangBadge filePath={path} />}
      label={name}
      detail={[documentKinds[type.toLowerCase()], docSummary, folderLabel(path, folder)]
        .filter(Boolean)
        .join(' · ')}
      title={path}
      onOpen={beside?.show ?? onOpen}
    >
      <small className="file-status" data-new={isNew || undefined}>
        {isNew ? '(新增)' : '(修改)'}
      </small>
      {addedLines !== undefined && <Counts added={addedLines} removed={isNew ? undefined : removedLines} />}
      {beside && (
        <Button kind="quiet" className={isWebPageFile(name) ? 'file-page' : ''} onClick={beside.show}>
          {beside.label}
        </Button>
      )}
      <Button kind="quiet" onClick={onOpen}>
        打开
      </Button>
      <Button kind="quiet" title="在文件夹中显示" onClick={() => showInFolder(path)}>
        显示在文件夹
      </Button>
    </ListRow>
  )
}

/**
 * Returns the label and action for the side panel, or undefined if it can't show the file.
 */
function shownBeside({ path, name }: GeneratedFile) {
  // Checked first, so that a web page is previewed and not read as text.
  if (isWebPageFile(name)) return { label: '预览', show: () => previewPage(path) }
  // Both conditions are needed: a readable document is offered for reading even if its kind is
  // 'binary', and other files only if it isn't.
  if (!isReadableDocument(name) && fileKindForName(name) === 'binary') return undefined
  return { label: '阅读', show: () => readFile('artifacts', { path, name }) }
}

/**
 * Keys must be in lower case, as the type is lowered before the lookup: 'XLSX' finds 'Excel'. A
 * type that isn't listed gives undefined, which is filtered out of the detail line, so no stray
 * separator remains.
 */
const documentKinds: Record<string, string> = {
  docx: 'Word',
  doc: 'DOC',
  xlsx: 'Excel',
  xls: 'XLS',
  pptx: 'PPT',
  ppt: 'PPT',
  pdf: 'PDF',
  csv: 'CSV',
}

/**
 * A name of 31 characters is cut to 30 and an ellipsis; the tooltip keeps all of it.
 */
const MAX_NAME_LENGTH = 30

interface ResultSummaryProps {
  files: readonly GeneratedFile[]
  result: string
}

/**
 * Word count and name are read from the result text by resultFigures, and each is left out if it
 * wasn't found.
 */
function ResultSummary({ files, result }: ResultSummaryProps) {
  const { words, name } = resultFigures(result)
  // A single file that isn't marked 'modified' turns the heading into the one for created files.
  // An empty list would count as modified, but the card returns before that.
  const isModified = files.every(({ changeType }) => changeType === 'modified')
  return (
    <header data-modified={isModified || undefined}>
      <Icon name="Check" size={13} />
      <strong>{isModified ? '修改完成' : '生成完成'}</strong>
      <span>{files.length} 个文件</span>
      {words !== undefined && <span>{formatNumber(words)} 字</span>}
      {name && (
        <span className="result-name" title={name}>
          {name.length > MAX_NAME_LENGTH ? `${name.slice(0, MAX_NAME_LENGTH)}…` : name}
        </span>
      )}
    </header>
  )
}
