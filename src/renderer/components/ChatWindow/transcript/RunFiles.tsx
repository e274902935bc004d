/*
 * Lists the files a task has made, with buttons to read, open or reveal each. Word and Markdown
 * files go to the document reader; everything else is opened through the host, whose error appears
 * below the list. Long lists are shortened until the reader asks for the rest.
 */
import { useState } from 'react'
import type { GeneratedFile } from '../../../../shared/agent/work'
import { artifactIconName } from '../../../theme/artifactTypes'
import { Icon } from '../../../theme/Icon'
import { readDocument } from '../chatStore'

/**
 * The limit counts the line for the remaining files as well.
 */
const MOST_FILES = 6

/** What a task has made. Documents can be read here; all else opens in its own program. */
export function RunFiles({ files }: { files: GeneratedFile[] }) {
  const [isWhole, setWhole] = useState(false)
  const [problem, setProblem] = useState('')
  if (files.length === 0) return null
  const open = async ({ path }: GeneratedFile) => {
    // Each try replaces the last message, so a success clears an earlier error.
    const answer = await hostApi.workspace.openFile(path)
    setProblem(answer.success ? '' : answer.error)
  }
  // Six files are all shown; seven give five and a line for the other two. That line therefore
  // never stands for a single file, which could have used its place.
  const shown = isWhole || files.length <= MOST_FILES ? files : files.slice(0, MOST_FILES - 1)
  return (
    <ul className="run-files">
      {shown.map((file) => {
        const { name, path, type } = file
        // The comparison is exact, so a type in capitals would be opened through the host.
        const isReadable = type === 'docx' || type === 'md'
        return (
          <li key={path}>
            <button
              type="button"
              className="run-file"
              title={path}
              onClick={() => (isReadable ? readDocument(file) : open(file))}
            >
              <Icon name={artifactIconName(type)} size={14} />
              <span>{name}</span>
            </button>
            {isReadable && (
              <button type="button" onClick={() => readDocument(file)}>
                阅读
              </button>
            )}
            <button type="button" onClick={() => open(file)}>
              打开
            </button>
            <button type="button" onClick={() => hostApi.workspace.reveal(path)}>
              在文件夹中显示
            </button>
          </li>
        )
      })}
      {shown.length < files.length && (
        <li>
          <button type="button" onClick={() => setWhole(true)}>
            还有 {files.length - shown.length} 个文件
          </button>
        </li>
      )}
      {problem && <li role="alert">{problem}</li>}
    </ul>
  )
}
