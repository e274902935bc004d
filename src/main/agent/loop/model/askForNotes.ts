import { messageOf } from '../../../../shared/result'
import type { ChatResult, LLMMessage } from '../../../models/request/types'
import { notesRequest } from '../../prompts/notesRequest'
import { withImages } from '../../vision/withImages'
import type { LoopRun } from '../LoopRun'

/**
 * Asks the model to write down what it needs from these messages, because they are about to be dropped. They are the
 * beginning of the latest request, which services have in their cache. Returns undefined if that fails: the
 * conversation is compacted all the same.
 */
export async function askForNotes(
  messages: LLMMessage[],
  maxLength: number,
  { llmProvider, toolRegistry, task, stream, signal }: LoopRun,
): Promise<ChatResult | undefined> {
  stream.emitStatus('thinking', '🗜️ 对话太长，正在记下要点…')
  try {
    const request = [...messages, { role: 'user' as const, content: notesRequest(maxLength) }]
    return await llmProvider.chat(await withImages(request, llmProvider.config), {
      temperature: task.config.temperature,
      tools: toolRegistry.getToolDefinitions(), // the cache only holds for the same tools
      tool_choice: 'auto',
      signal,
    })
  } catch (error) {
    signal.throwIfAborted()
    console.warn('[Agent] 模型没有写下笔记:', messageOf(error))
    return undefined
  }
}
