import type { ChatMessage, WithdrawnPart } from '../../../../../../shared/conversation'
import {
  messagesInstead,
  restoreWithdrawn,
  undoneWith,
  type UndoneFile,
} from '../../../../../stores/conversations/withdrawnParts'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { askToChoose } from '../../../../controls/overlays/ask'
import { showToast } from '../../../../controls/overlays/Toast'
import { namesOf, problemOf, redoChanges } from '../../files/undoChanges'
import { changedFiles, restoreFiles, type Withdrawal } from './withdrawMessages'

/** Asks whether the files should match the restored messages again, if they don't. Null if the user cancels. */
export async function askForFiles(conversationId: string, part: WithdrawnPart): Promise<boolean | null> {
  const undone = await undoneWith(part)
  const instead = withdrawalInstead(conversationId, part)
  const changed = instead ? changedFiles(instead, useTaskStore.getState().tasks) : []
  if (undone.length + changed.length === 0) return false
  const lines = [
    undone.length > 0 && `撤回这些消息时，也撤销了对 ${namesOf(undone)} 的修改，可以一起恢复。`,
    changed.length > 0 && `现在的回答对 ${namesOf(changed)} 的修改会撤销。`,
    '被替换或删除的内容会另存一份。',
  ]
  return askToChoose({
    title: '恢复消息',
    message: lines.filter(Boolean).join(''),
    choices: [
      { label: '仅恢复消息', answer: false },
      { label: '恢复消息和文件', answer: true },
    ],
  })
}

/**
 * Restores withdrawn messages and returns them. With `withFiles`, the changes that were undone with them are made again,
 * after those of the messages in their place have been undone.
 */
export async function restoreMessages(
  conversationId: string,
  part: WithdrawnPart,
  { withFiles, isWorthless }: { withFiles: boolean; isWorthless?: boolean },
): Promise<ChatMessage[]> {
  const undone = withFiles ? await exchangeFiles(conversationId, part) : []
  return restoreWithdrawn(conversationId, part, { isWorthless, undone })
}

async function exchangeFiles(conversationId: string, part: WithdrawnPart): Promise<UndoneFile[]> {
  const instead = withdrawalInstead(conversationId, part)
  const outcome = instead && (await restoreFiles(instead, new Set()))
  const wanted = await undoneWith(part)
  const problems = [outcome && problemOf(outcome), wanted.length > 0 && (await redoChanges(wanted))]
  const text = problems.filter(Boolean).join('\n')
  if (text) showToast(text)
  return outcome?.undone ?? []
}

/** Returns the withdrawal of the messages that are now in the place of withdrawn ones, if there are any. */
function withdrawalInstead(conversationId: string, part: WithdrawnPart): Withdrawal | undefined {
  const [first] = messagesInstead(conversationId, part)
  return first && { conversationId, messageId: first.id, reason: 'withdraw' }
}
