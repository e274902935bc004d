/*
 * Asks the chosen model once with the messages as they are and returns only the text of its
 * answer, turning anything thrown on the way into a failure result, with an explanation of the
 * error where there is one.
 */
import type { ChatRequest } from '../../shared/hostApi/chat'
import { failure, type OperationResult } from '../../shared/result'
import { explainModelFailure } from '../llm/errors'
import { modelRegistry } from '../llm/models'

/** One answer to a conversation, without tools and without a task. */
export async function answerChat({
  messages,
  ...choice
}: ChatRequest): Promise<OperationResult<{ content: string }>> {
  try {
    const { content } = await modelRegistry.createProvider(choice).chat(messages)
    return { success: true, data: { content } }
  } catch (error) {
    return failure(explainModelFailure(error) ?? error, '模型没有回答')
  }
}
