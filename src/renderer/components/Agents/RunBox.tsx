/*
 * Lets the user enter a goal and start one run of an agent, then follows that run until the user
 * goes to its conversation. The goal, folder and status come from the run object that the agent
 * list owns, so this form can be closed and reopened without losing them. Once a start has
 * produced a conversation id, ShowConversation looks up its live state and saved summary to
 * describe how the task stands.
 */
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { sendPageEvent } from '../../pageEvents'
import { modelOfAgent } from '../../stores/agents/agentTaskOptions'
import { END_LABELS } from '../../stores/tasks/outcome'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { Button } from '../controls/buttons/Button'
import { useRunStates } from '../controls/conversations/useRunStates'
import { TextArea } from '../controls/Fields'
import { modelTextOf, toolCountOf } from './describeAgent'
import type { AgentRun } from './useAgentRun'

interface RunBoxProps {
  agent: AgentDefinition
  run: AgentRun
  onShowChat(): void
}

/** Runs an agent once with a goal that the user enters. */
export function RunBox({ agent, run, onShowChat }: RunBoxProps) {
  const { folder, goal, setGoal, status, start } = run
  const { name, model, config } = agent
  // An agent that follows the chat's model always counts as connected. For the others,
  // modelOfAgent must find something, or the text says that the chat's model is used for now.
  const isReached = model === CHOSEN_MODEL || modelOfAgent(agent)
  const approval = config.autoApproveTools ? '工具调用无需确认' : '敏感操作会先让你确认'
  return (
    <form
      className="agent-run"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and reload the page.
        event.preventDefault()
        void start(agent)
      }}
    >
      <p>
        用「{name}」这份配置执行一次任务：{modelTextOf(agent)}
        {!isReached && '（未连接，先用对话里选择的模型）'}，可用{toolCountOf(config.enabledTools)}，{approval}
        ；{folder ? `在 ${folder.name} 里工作` : '开始后会问你在哪个文件夹里工作'}
        。执行过程与结果在「对话」窗口查看。
      </p>
      <TextArea
        autoFocus
        rows={3}
        aria-label="任务目标"
        placeholder="输入要交给该智能体执行的任务目标，例如：为当前项目补齐单元测试"
        value={goal}
        onChange={setGoal}
      />
      <footer>
        <Button
          kind="primary"
          type="submit"
          icon="Play"
          disabled={!goal.trim() || status.isStarting}
          // A double click must start only one task.
          onClick={(click) => click.detail > 1 && click.preventDefault()}
        >
          开始运行
        </Button>
        <span role="status">{status.isStarting ? '正在启动智能体…' : status.problem}</span>
        {status.conversationId && (
          <ShowConversation conversationId={status.conversationId} onShowChat={onShowChat} />
        )}
      </footer>
    </form>
  )
}

/**
 * Keys are live run states and saved task statuses in one table. A state that isn't listed gets
 * the general text that the task has started.
 */
const news: Partial<Record<string, string>> = {
  waiting: '在对话里等你回答',
  completed: `✅ ${END_LABELS.completed}，结果在「对话」里`,
  answered: `${END_LABELS.answered}，回答在「对话」里`,
  error: `❌ ${END_LABELS.error}，原因在「对话」里`,
  cancelled: END_LABELS.cancelled,
}

/** The status of the last run, with a button that opens its conversation. */
function ShowConversation({ conversationId, onShowChat }: { conversationId: string; onShowChat(): void }) {
  // The live state wins over the saved status, since the summary can still hold the result of an
  // earlier turn. With neither, the lookup uses an empty key, finds nothing and falls back to the
  // general text.
  const running = useRunStates()[conversationId]
  const summary = useConversationStore(({ summaries }) => summaries?.find(({ id }) => id === conversationId))
  if (!summary) return null // the conversation was deleted
  // Switches to the chat first and then names the conversation to resume there.
  const showRun = () => {
    onShowChat()
    sendPageEvent('conversation:resume', { conversationId })
  }
  return (
    <>
      <span role="status">
        {news[running ?? summary.taskStatus ?? ''] ?? '✅ 已启动：执行过程与结果在「对话」窗口查看'}
      </span>
      <Button icon="MessageSquare" onClick={showRun}>
        去看看
      </Button>
    </>
  )
}
