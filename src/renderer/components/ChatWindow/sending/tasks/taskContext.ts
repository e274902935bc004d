import type { TaskRequestContext } from '../../../../../shared/agent/requests'
import { taskIdOf, type ChatAttachment, type ConversationPart } from '../../../../../shared/conversation'
import { isLeftOpen, isOver } from '../../../../stores/tasks/agentTask'
import { taskById } from '../../../../stores/tasks/useTaskStore'
import { contentOf } from '../questions/contentOf'

const EARLIER_MESSAGES = 10
const EARLIER_TASKS = 2
const LONGEST_EARLIER_MESSAGE = 3000
const MOST_IMAGES = 4
const UNREADABLE = '（二进制/无法读取内容）'

/** What a new task is told of its conversation, and what was sent along with the goal. */
export function taskContext(
  { id, workspacePath, approvesPlans, messages }: ConversationPart,
  files?: ChatAttachment[],
): TaskRequestContext {
  const tasks = messages.flatMap((message) => taskById(taskIdOf(message)) ?? [])
  const history = tasks
    .filter(({ status, result }) => isOver({ status }) && !isLeftOpen({ status }) && result)
    .slice(-EARLIER_TASKS)
  const lines = messages
    .map((message) => ({ ...message, content: contentOf(message) }))
    .filter(({ content }) => content)
    .slice(-EARLIER_MESSAGES)
    .map(
      ({ role, content }) =>
        `${role === 'user' ? '用户' : '助手'}: ${content.slice(0, LONGEST_EARLIER_MESSAGE)}`,
    )
  return {
    conversationId: id,
    workspacePath,
    approvesPlans,
    conversationHistory: history.map(({ goal, result = '', files = [], roleIds }) => ({
      goal,
      result,
      files,
      isByTeam: roleIds !== undefined,
    })),
    conversationMessages: lines.join('\n') || undefined,
    ...filesForAgent(files),
  }
}

/** What was sent along, as a task gets it: images to look at, and all else as text. */
function filesForAgent(files: ChatAttachment[] = []): TaskRequestContext {
  const texts = files.filter(({ type }) => type !== 'image')
  const images = files.flatMap(({ type, name, content }) =>
    type === 'image' && content?.startsWith('data:') ? [{ name, dataUrl: content }] : [],
  )
  return {
    ...(texts.length > 0 && {
      conversationContext: `用户上传了 ${texts.length} 个文件，内容如下：\n${texts.map(asText).join('\n')}`,
    }),
    attachedFiles: files.flatMap(({ name, base64 }) => (base64 ? [{ name, base64 }] : [])),
    ...(images.length > 0 && { visionAttachments: images.slice(0, MOST_IMAGES) }),
  }
}

const asText = ({ name, path = name, content }: ChatAttachment) => `=== ${path} ===\n${content ?? UNREADABLE}`
