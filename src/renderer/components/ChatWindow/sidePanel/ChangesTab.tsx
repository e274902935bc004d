/*
 * Draws one section per task that changed files, taking the tasks from useConversationTasks and
 * leaving the changes themselves to FileChangesList. The button for earlier changes appears only
 * if the hook returns a function for it.
 */
import type { ConversationPart } from '../../../../shared/conversation'
import { Button } from '../../controls/buttons/Button'
import { EmptyState } from '../../controls/lists/EmptyState'
import { FileChangesList } from '../transcript/files/FileChangesPanel'
import { useConversationTasks } from './useConversationTasks'

/** Lists the file changes of each task in the conversation, with buttons to undo them. */
export function ChangesTab({ conversation }: { conversation: ConversationPart }) {
  const { tasks, showEarlier } = useConversationTasks(conversation)
  // A task may have no fileChanges at all, which counts as none. The empty state depends on this
  // filtered list, so it can appear together with the button for earlier changes.
  const changing = tasks.filter(({ fileChanges = [] }) => fileChanges.length > 0)
  return (
    <div className="side-list">
      {changing.length === 0 && <EmptyState icon="Code" title="暂无变更" hint="智能体改动的文件会列在这里" />}
      {changing.map(({ id, title, goal, fileChanges }) => (
        <section key={id} aria-label={title}>
          <h2 title={goal}>{title}</h2>
          <FileChangesList taskId={id} changes={fileChanges} />
        </section>
      ))}
      {showEarlier && (
        <Button kind="quiet" onClick={showEarlier}>
          更早的变更
        </Button>
      )}
    </div>
  )
}
