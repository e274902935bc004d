/*
 * Shows what can be previewed before a page is open: a hint for the address field and a list of
 * pages taken from the conversation's tasks and created files. Independently of that list, an
 * effect asks the host for a server of the workspace folder and opens its address without a click.
 */
import { useEffect } from 'react'
import type { ConversationPart } from '../../../../../shared/conversation'
import { isInFolder } from '../../../../../shared/isInFolder'
import { useArtifactPlaces } from '../../../../stores/artifacts/artifactPlaces'
import { ListRow } from '../../../controls/lists/ListRow'
import { EmptyState } from '../../../controls/lists/EmptyState'
import { previewPage } from '../../state/sidePanel'
import { createdFiles } from '../artifacts/createdFiles'
import { useConversationTasks } from '../useConversationTasks'
import { builtPages } from './builtPages'

/**
 * Shown until an address is opened. Opens the page of a development server that runs in the folder, if there is one,
 * and lists the web pages that the conversation has created.
 */
export function PreviewStart({ conversation }: { conversation: ConversationPart }) {
  const { messages, workspacePath = '' } = conversation
  const { tasks } = useConversationTasks(conversation)
  const currentPath = useArtifactPlaces()
  const pages = builtPages(tasks, createdFiles({ messages, tasks, artifacts: [], currentPath }))
  useEffect(() => {
    if (!workspacePath) return
    // The search may outlast this effect. Without the flag, a late answer for a folder that was
    // left, or after the user has opened another page, would still navigate the preview.
    let isLeft = false
    void hostApi.previewBrowser.findServer(workspacePath).then((address) => {
      if (address && !isLeft) previewPage(address)
    })
    return () => void (isLeft = true)
  }, [workspacePath])
  // In the folder `/shop`, the page `/shop/dist/index.html` is shown as `dist/index.html`: the
  // slice leaves a leading separator, which the replacement drops. A page outside the folder keeps
  // its full text.
  const nameOf = (page: string) =>
    isInFolder(page, workspacePath) ? page.slice(workspacePath.length).replace(/^[\\/]/, '') : page
  return (
    <div className="side-list">
      <EmptyState icon="Globe" title="输入网址开始预览" hint="支持 HTTP/HTTPS 网页" />
      {pages.length > 0 && <h2>对话里的网页</h2>}
      {pages.map((page) => (
        <ListRow
          key={page}
          icon={/^http/.test(page) ? 'Globe' : 'FileCode'}
          label={nameOf(page)}
          title={page}
          onOpen={() => previewPage(page)}
        />
      ))}
    </div>
  )
}
