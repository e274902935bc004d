/*
 * Marks the messages of a quiet run, then thins out the older quiet runs of the same conversation.
 * The marking must come first, because the search that follows counts the new run too. The tasks
 * of deleted runs are unloaded last.
 */
import { isDropped, joinMessages, taskIdOf, type ChatMessage } from '../../../../../shared/conversation'
import {
  changeConversation,
  findMessage,
  messagesOf,
} from '../../../../stores/conversations/conversationStore'
import { unloadTasks } from '../../../../stores/tasks/useTaskStore'

const KEPT_RUNS = 10

/** Marks a run of an automation that had nothing to report, and deletes all but the last of these runs. */
export async function keepLastQuietRuns(conversationId: string, taskId: string): Promise<void> {
  const answer = await findMessage(conversationId, (message) => taskIdOf(message) === taskId)
  if (!answer) return
  const { timestamp } = answer // the run's goal has the same time
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((each) =>
      each.timestamp === timestamp ? { ...each, isQuiet: true } : each,
    ),
  }))
  const quiet: ChatMessage[] = []
  for await (const messages of messagesOf(conversationId))
    quiet.push(...messages.filter((each) => each.isQuiet))
  // Only answers carry a task id, so this counts runs. With 11 of them, at(-11) is the oldest;
  // with ten or fewer it is undefined and nothing goes.
  const until = quiet.filter((message) => taskIdOf(message)).at(-KEPT_RUNS - 1)?.timestamp
  if (until === undefined) return
  const gone = quiet.filter((message) => isDropped(message, until))
  changeConversation(conversationId, (conversation) => {
    // `earlier` falls only by deleted messages that aren't loaded: with 6 gone and 2 of them
    // loaded, by 4.
    const loaded = conversation.messages.filter((message) => isDropped(message, until)).length
    const dropped = { until, count: (conversation.dropped?.count ?? 0) + gone.length }
    return {
      ...conversation,
      earlier: conversation.earlier - (gone.length - loaded),
      ...joinMessages(conversation, { messages: [], dropped }),
    }
  })
  unloadTasks(gone.flatMap((message) => taskIdOf(message) ?? []))
}
