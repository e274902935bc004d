import type { TokenUsage } from '../../../shared/agent/usage'
import { attachmentsOf, openTurn } from '../history/openTurn'
import { withImages } from '../vision/withImages'
import type { AgentState } from '../task/state/AgentState'
import { AnswerStream } from '../task/stream/AnswerStream'
import type { TaskRun } from '../task/TaskRun'

const greeting = '你好！我是 Quorvel，可以帮你写代码、处理文件、生成文档。告诉我你想做什么吧。'
const noTools = '这次直接回答，不调用工具：不要声称读写了文件、运行了命令或查了网页。'

/**
 * Handles a message without text. If it has attachments, the model describes them; otherwise a greeting is returned.
 */
export async function answerEmptyGoal(run: TaskRun, state: AgentState): Promise<TokenUsage | undefined> {
  if (attachmentsOf(run.task.request.context, run.attachedPaths) || state.visionImagePaths.length > 0)
    return answerDirectly(run, { ...state, goal: '请看看这些内容，说明要点。' }, 'empty-chat')
  run.task.stream.emitStream(greeting, 'empty-chat')
  run.task.outcome.report({ kind: 'ended', ending: { kind: 'answered' }, result: greeting })
  return undefined
}

/**
 * Answers with a single request without tool calls. The tool definitions are still sent, because the conversation may
 * contain earlier calls.
 */
export async function answerDirectly(
  run: TaskRun,
  state: AgentState,
  group = 'ask',
): Promise<TokenUsage | undefined> {
  const { task, llmProvider, toolRegistry } = run
  const { stream, signal, outcome, turn, request } = task
  const { messages } = await openTurn(run, state, noTools)
  const answerStream = new AnswerStream(stream, { answer: group, thinking: 'graph-thinking-0' })
  const answering = llmProvider.chat(await withImages(messages, llmProvider.config), {
    ...answerStream.options,
    temperature: request.agentSettings?.temperature,
    tools: toolRegistry.getToolDefinitions(),
    tool_choice: 'none',
    signal,
  })
  const answer = await answering
    .catch((failure: unknown) => {
      turn?.saveIncompleteAnswer(messages, answerStream.shown)
      throw failure
    })
    .finally(() => answerStream.end())
  if (answer.tokenUsage) stream.accumulateTokenUsage(answer.tokenUsage)
  if (!answer.content.trim()) throw new Error('模型没有给出回答')
  turn?.save([...messages, { role: 'assistant', content: answer.content, thinking: answer.thinking }])
  outcome.report({ kind: 'ended', ending: { kind: 'answered' }, result: answer.content })
  return answer.tokenUsage
}
