/*
 * Renders either the file chosen in the side panel store or, when none is chosen, the list of
 * files the conversation created. Each render merges the artifacts noted in the work folder with
 * those passed in, derives the list from them with createdFiles, and resolves the chosen file to
 * its current path. Opening a row and going back both go through the side panel's functions, so
 * the choice isn't held in this component. An effect moves the choice on when a newer version
 * appears.
 */
import { useEffect, useRef } from 'react'
import type { ConversationPart } from '../../../../../shared/conversation'
import { formatFileSize } from '../../../../../shared/text/formatFileSize'
import { useArtifactPlaces } from '../../../../stores/artifacts/artifactPlaces'
import type { ChatArtifact } from '../../../../stores/artifacts/artifacts'
import { Button } from '../../../controls/buttons/Button'
import { ListRow } from '../../../controls/lists/ListRow'
import { EmptyState } from '../../../controls/lists/EmptyState'
import { useListedArtifacts } from './folderIndex'
import { backToList, readFile, useSidePanel, type ShownFile } from '../../state/sidePanel'
import { FileLangBadge } from '../../transcript/files/FileLangBadge'
import { folderLabel } from '../../transcript/files/folderLabel'
import { LongList } from '../../../controls/LongList'
import { FileView } from '../FileView'
import { currentFile, createdFiles, newestVersion, type CreatedFile } from './createdFiles'
import { useConversationTasks } from '../useConversationTasks'

const FILES_AT_ONCE = 100

interface ArtifactsTabProps {
  conversation: ConversationPart
  artifacts: ChatArtifact[]
}

/** Lists and shows the files that the conversation has created. */
export function ArtifactsTab({ conversation, artifacts }: ArtifactsTabProps) {
  const { id, messages, workspacePath } = conversation
  const shown = useSidePanel(({ shown }) => shown.artifacts)
  const { tasks, showEarlier } = useConversationTasks(conversation)
  const currentPath = useArtifactPlaces()
  const noted = useListedArtifacts(id, workspacePath)
  // Noted entries come first because createdFiles lets a later entry for the same path win, so the
  // passed artifacts override name, size and position.
  const own = [...noted, ...artifacts.filter(({ conversationId }) => conversationId === id)]
  const files = createdFiles({ messages, tasks, artifacts: own, currentPath })
  // Gets `artifacts` rather than `own`: noted entries carry no html, and as the first match for a
  // path they would hide the preview.
  const file = shown && currentFile(shown, artifacts, currentPath)
  // Has to stay above the early return, since hooks must run on every render. With the list open
  // it also clears the remembered path.
  useNewestVersion(file, files)
  if (file)
    return (
      <FileView
        key={file.path}
        file={file}
        conversationId={id}
        folder={workspacePath}
        onBack={() => backToList('artifacts')}
      />
    )
  return (
    <div className="side-list">
      {files.length === 0 && (
        <EmptyState icon="FileText" title="暂无产物" hint="智能体生成的文件会列在这里" />
      )}
      {files.length > 0 && <h2>生成产物 ({files.length})</h2>}
      <LongList items={files} atOnce={FILES_AT_ONCE} unit="个文件">
        {(file) => (
          <ListRow
            key={file.path}
            mark={<FileLangBadge filePath={file.path} />}
            label={file.name}
            detail={folderLabel(file.path, workspacePath)}
            title={file.path}
            onOpen={() => readFile('artifacts', file)}
          >
            {newestVersion(files, file) === file && (
              <small className="file-status" data-new>
                最新版本
              </small>
            )}
            {file.size ? <span className="side-size">{formatFileSize(file.size)}</span> : null}
          </ListRow>
        )}
      </LongList>
      {showEarlier && (
        <Button kind="quiet" onClick={showEarlier}>
          更早的产物
        </Button>
      )}
    </div>
  )
}

/**
 * Switches to the new version when the shown file is written again. If the user has opened an older version, it stays
 * open.
 */
function useNewestVersion(shown: ShownFile | undefined, files: readonly CreatedFile[]): void {
  // Without several versions newestVersion gives undefined, so the shown file counts as its own
  // newest.
  const { path, name } = (shown && newestVersion(files, shown)) ?? shown ?? {}
  const before = useRef<string>(undefined)
  // Runs after every render, without dependencies, so `before` holds the newest path of the
  // previous render. If /1/a.docx was newest and is shown when /3/a.docx appears, the two match
  // and the panel switches. An older version opened from the list doesn't match, so it stays.
  useEffect(() => {
    const isFollowed = shown && before.current === shown.path
    before.current = path
    if (isFollowed && path && name && path !== shown.path) readFile('artifacts', { path, name })
  })
}
