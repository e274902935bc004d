/*
 * Asks the model a question without tools, either a new one or an old one again, and streams the
 * reply into an answer message. Both ways meet in one function, which picks the messages that fit
 * into the model's context and records a stop or an error in the answer. When the answer has been
 * written, a document that may be wanted is handled as a separate step.
 */
import type { ChatAttachment, ChatMessage } from '../../../../../shared/conversation'
import { messageOf } from '../../../../../shared/result'
import { writeAnswer } from '../../../../stores/answers/writeAnswer'
import { readWhole } from '../../../../stores/conversations/conversationStore'
import { chosenModel } from '../../../../services/models/chosenModel'
import { contextLengthOf, lastMessagesWithin } from '../contextLength'
import { canAskModel } from '../canAskModel'
import { streamAnswer } from './streamAnswer'
import { addExchange, newAnswer } from '../addExchange'
import { runIn } from '../useRun'
import { writeWantedDocument } from './writeWantedDocument'

interface Question {
  /** The new question; undefined to answer the last message. */
  userText?: string
  files?: ChatAttachment[]
}

/** Asks the model a question without tools. Resolves when the answer has ended. */
export async function answerQuestion(conversationId: string, question: Question): Promise<void> {
  const answer = newAnswer({ isStreaming: true })
  await ask(conversationId, answer, () => addExchange(conversationId, { ...question, answer }))
}

/** Asks the model for another answer. The old text is kept until the new answer begins. */
export async function answerAgain(conversationId: string, { id, content }: ChatMessage): Promise<void> {
  // The new answer takes over the old id and content, so it replaces the message in its place and
  // no exchange is added.
  if (await canAskModel(conversationId))
    await ask(conversationId, { ...newAnswer({ isStreaming: true }), id, content })
}

async function ask(conversationId: string, answer: ChatMessage, add?: () => Promise<void>): Promise<void> {
  const model = chosenModel()
  // Checked here as well, because a run may have started while the caller was waiting for
  // canAskModel.
  if (!model || runIn(conversationId)) return
  await writeAnswer(conversationId, answer, async ({ edit, setStatus, signal }) => {
    // The exchange has to be stored before the history is read, since the history is cut at the
    // answer's id.
    await add?.()
    try {
      const length = await contextLengthOf(model)
      const messagesBefore = (messages: ChatMessage[]) =>
        messages.slice(
          0,
          messages.findIndex(({ id }) => id === answer.id),
        )
      // True once the loaded messages are more than fit; still older ones couldn't be sent anyway.
      const exceedsContext = (messages: ChatMessage[]) => {
        const history = messagesBefore(messages)
        return lastMessagesWithin(length, history).length < history.length
      }
      const { messages = [] } = (await readWhole(conversationId, exceedsContext)) ?? {}
      const history = lastMessagesWithin(length, messagesBefore(messages))
      await streamAnswer({ conversationId, history, model, edit, setStatus, signal })
    } catch (error) {
      // Stopping can surface as an error too, so the signal decides whether the answer counts as
      // stopped or failed. Text that has already arrived is kept either way.
      const end = signal.aborted ? { isStopped: true } : { error: messageOf(error) || '未知错误' }
      edit((message) => ({ ...message, ...end }))
    }
  })
  await writeWantedDocument(conversationId, answer.id).catch(() => {}) // a failure here doesn't affect the answer
}
