/*
 * Shows the user's agents from the store as searchable cards and holds the state that the cards
 * share: which one is open, which one has its run form, and what the editor dialog is editing.
 * Search text passes through a deferred value to findAgents, and the result feeds the growing
 * list. Card callbacks either change this local state or call the host to delete an agent or
 * prepare its file. AgentsPage hides this component while a file is open instead of removing it,
 * so the search and the open card are still there afterwards.
 */
import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { failure } from '../../../shared/result'
import { loadAgents, useCustomAgents } from '../../stores/agents/customAgents'
import type { ViewProps } from '../../views'
import { AgentEditorDialog } from '../AgentEditor/AgentEditorDialog'
import { deleteAgent } from '../AgentEditor/deleteAgent'
import { Button } from '../controls/buttons/Button'
import { TextField } from '../controls/Fields'
import { Page } from '../controls/layout/Page'
import { Segments } from '../controls/layout/Tabs'
import { GrowingList } from '../controls/lists/GrowingList'
import { EmptyState } from '../controls/lists/EmptyState'
import { Notice } from '../controls/Notice'
import { showToast } from '../controls/overlays/Toast'
import { Spinner } from '../controls/Spinner'
import { AgentCard } from './AgentCard'
import { findAgents } from './findAgents'
import { RunBox } from './RunBox'
import { useAgentRun } from './useAgentRun'
import './agents.css'

/**
 * The id goes into the list's data-view attribute, so the style sheet must use the same two
 * values.
 */
const VIEW_MODES = [
  { id: 'grid', label: '卡片', hint: '卡片视图' },
  { id: 'list', label: '列表', hint: '列表视图' },
] as const

interface AgentListProps extends ViewProps {
  /** Opens the file with this name, or the list of all files. */
  onOpenFile(name?: string): void
}

/** The list of agents, with search and buttons to create, edit and run them. */
export function AgentList({ chatWorkspace, onNavigate, onOpenFile }: AgentListProps) {
  // isKnown separates a list that hasn't arrived from one that is really empty. Without it, the
  // invitation to create a first agent would flash up during loading.
  const { agents, isKnown, problem } = useCustomAgents()
  const [search, setSearch] = useState('')
  const [viewMode, setViewMode] = useState<(typeof VIEW_MODES)[number]['id']>('grid')
  // Undefined means the dialog is closed, an empty object creates a new agent, and an object with
  // an agent edits that one.
  const [editing, setEditing] = useState<{ agent?: AgentDefinition }>()
  // Holding one id rather than a flag per card means that opening a card closes the one before.
  // The same goes for runningId, and the two are independent.
  const [openId, setOpenId] = useState<string>()
  const [runningId, setRunningId] = useState<string>()
  // Called here and not in RunBox, so the goal and status outlive a closed run form. All cards
  // share this one run, so a goal typed for one agent is still there when the form opens on
  // another.
  const run = useAgentRun(chatWorkspace)
  // Typing stays responsive because the field uses search at once, while filtering and the cards
  // follow with the deferred value. That value is also the key of the list, so a new search starts
  // a fresh list instead of keeping how far the old one had grown.
  const deferredSearch = useDeferredValue(search)
  const found = useMemo(() => findAgents(agents, deferredSearch), [agents, deferredSearch])
  useEffect(() => {
    // Tries again only if the last load failed. It reads the store directly, because subscribing
    // to the problem here could start a new attempt after each failure. React also runs this
    // effect again when the surrounding Activity becomes visible, so coming back from the file
    // editor is another chance to recover.
    if (useCustomAgents.getState().problem) void loadAgents()
  }, [])

  // Shared by the toolbar and the empty state, so both open the same dialog.
  const createButton = (
    <Button kind="primary" icon="Plus" onClick={() => setEditing({})}>
      创建智能体
    </Button>
  )
  return (
    <>
      <Page className="agents" title="智能体管理" beside={<About count={agents.length} />}>
        <div className="page-tools">
          <TextField
            type="search"
            aria-label="搜索智能体"
            placeholder="搜索智能体名称、模型、标签..."
            value={search}
            onChange={setSearch}
          />
          <Segments label="视图" choices={VIEW_MODES} current={viewMode} onChange={setViewMode} />
          <Button
            icon="FileCode"
            title="用 .vesk 配置文件编辑智能体（代码模式）"
            onClick={() => onOpenFile()}
          >
            代码编辑
          </Button>
          {createButton}
        </div>
        {problem && <Notice isError text={problem} />}
        {found.length > 0 && (
          <ul className="page-cards agents-cards" data-view={viewMode}>
            <GrowingList
              key={deferredSearch}
              items={found}
              renderItem={(agent) => (
                <AgentCard
                  key={agent.id}
                  agent={agent}
                  isOpen={agent.id === openId}
                  onToggle={() => setOpenId(agent.id === openId ? undefined : agent.id)}
                  onRun={() => setRunningId(agent.id === runningId ? undefined : agent.id)}
                  onEdit={() => setEditing({ agent })}
                  onOpenFile={() => void openFileOf(agent, onOpenFile)}
                  onDelete={() => void deleteAgent(agent)}
                >
                  {agent.id === runningId && (
                    <RunBox agent={agent} run={run} onShowChat={() => onNavigate('chat')} />
                  )}
                </AgentCard>
              )}
            />
          </ul>
        )}
        {!isKnown && (
          <p className="agents-loading">
            <Spinner /> 加载智能体列表...
          </p>
        )}
        {isKnown && found.length === 0 && agents.length > 0 && (
          <EmptyState icon="Search" title="未找到匹配的智能体" hint="尝试使用其他关键词搜索" />
        )}
        {isKnown && agents.length === 0 && (
          <EmptyState icon="Bot" title="还没有创建智能体" hint="创建你的第一个智能体，它将帮助你自动执行任务">
            {createButton}
          </EmptyState>
        )}
      </Page>
      {editing && <AgentEditorDialog {...editing} onClose={() => setEditing(undefined)} />}
    </>
  )
}

const About = ({ count }: { count: number }) => (
  <>
    <p title="点「运行」让某个智能体执行具体任务；点「代码」编辑它对应的 .vesk 文件">
      智能体 = 一份可复用的执行配置（模型 + 系统提示词 + 可用工具 + 生成参数）
    </p>
    <data>{count} 个智能体</data>
  </>
)

/**
 * Has the host provide the agent's file, then opens it by the name the host returns. A failure
 * stops here with a toast, but a warning is only shown and the file opens all the same.
 */
async function openFileOf({ id }: AgentDefinition, open: (fileName: string) => void): Promise<void> {
  const result = await hostApi.agentFiles.ensure(id).catch(failure)
  if (!result.success) return showToast(result.error || '无法在代码编辑器中打开该智能体')
  if (result.warning) showToast(result.warning)
  open(result.fileName)
}
