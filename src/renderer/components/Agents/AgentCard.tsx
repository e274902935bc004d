/*
 * Draws one agent as a list item with its settings, its tools and buttons for what can be done
 * with it. The card keeps no state: the parent decides whether the details are open, passes the
 * run form as children, and is told of each click through a callback. Small helper components turn
 * stored values such as 0 rounds or an empty tool list into words.
 */
import type { CSSProperties, ReactNode } from 'react'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { AgentIcon } from '../AgentEditor/AgentIcon'
import { Badge } from '../controls/Badge'
import { Button, IconButton } from '../controls/buttons/Button'
import { modelTextOf, toolCountOf } from './describeAgent'

/**
 * Names beyond this number are only counted on the card; the tooltip still lists them all.
 */
const TOOLS_SHOWN = 4

interface AgentCardProps {
  agent: AgentDefinition
  /**
   * Controls the details only. The run form is open whenever children is truthy, so both can show
   * at once.
   */
  isOpen: boolean
  onToggle(): void
  onRun(): void
  onEdit(): void
  onOpenFile(): void
  onDelete(): void
  /** The form for running the agent, while it is open. */
  children: ReactNode
}

export function AgentCard({
  agent,
  isOpen,
  onToggle,
  onRun,
  onEdit,
  onOpenFile,
  onDelete,
  children,
}: AgentCardProps) {
  // The colour is handed to the style sheet as the custom property --agent. Without a description,
  // the card shows the system prompt in its place.
  const { name, icon, color, description, tags, config } = agent
  return (
    <li style={{ '--agent': color } as CSSProperties}>
      <div className="agent-about">
        <i className="agent-tile">
          <AgentIcon icon={icon} size={20} />
        </i>
        <div>
          <h2>
            <button type="button" title={name} aria-expanded={isOpen} onClick={onToggle}>
              {name}
            </button>
          </h2>
          <small>{modelTextOf(agent)}</small>
        </div>
      </div>
      <div className="agent-text">
        <p>{description || config.systemPrompt}</p>
        <Settings config={config} tags={tags} />
        <Tools names={config.enabledTools} />
      </div>
      <footer>
        <Button
          icon="Play"
          title="用这份配置执行一次任务（只影响本次执行，不修改配置本身）"
          aria-expanded={Boolean(children)}
          onClick={onRun}
        >
          运行
        </Button>
        <Button kind="quiet" icon="Pencil" onClick={onEdit}>
          编辑
        </Button>
        <Button
          kind="quiet"
          icon="FileCode"
          title="用 .vesk 文件在代码编辑器中编辑此智能体"
          onClick={onOpenFile}
        >
          代码
        </Button>
        <IconButton icon="Trash2" size={14} label={`删除 ${name}`} onClick={onDelete} />
      </footer>
      {isOpen && <Details agent={agent} />}
      {children}
    </li>
  )
}

function Settings({ config, tags }: Pick<AgentDefinition, 'config' | 'tags'>) {
  // A maxIterations of 0 means no limit, so the falsy value is shown as the word for unlimited and
  // not as a number. Tags serve as React keys below, so they should be unique within an agent.
  const { temperature, maxIterations, autoApproveTools } = config
  return (
    <small className="agent-line">
      <span title="温度：越低输出越稳定保守，越高越有创造性">温度 {temperature}</span>
      <span title="最大迭代次数（单次任务里 agent 最多循环多少轮）；0 = 不限制">
        迭代 {maxIterations || '不限'}
      </span>
      <span
        title={
          autoApproveTools
            ? '自动审批：工具调用无需你确认就直接执行'
            : '手动审批：改写文件 / 执行命令等操作会先弹出确认'
        }
      >
        {autoApproveTools ? '自动审批' : '手动审批'}
      </span>
      {tags.map((tag) => (
        <Badge key={tag}>{tag}</Badge>
      ))}
    </small>
  )
}

function Tools({ names }: { names: string[] }) {
  // With 6 names this is 2, so four names and "+2" appear. With 3 names it is -1 and the counter
  // is left out. An empty list means that all tools are allowed, which is why the tooltip has a
  // separate text for it.
  const hidden = names.length - TOOLS_SHOWN
  return (
    <small
      className="agent-line"
      title={
        names.length > 0
          ? `该智能体被允许使用的工具：${names.join('、')}（可在「编辑」里调整）`
          : '未限制工具：使用全部可用工具（可在「编辑」里限定）'
      }
    >
      <span>{toolCountOf(names)}</span>
      {names.slice(0, TOOLS_SHOWN).map((name) => (
        <code key={name}>{name}</code>
      ))}
      {hidden > 0 && <code>+{hidden}</code>}
    </small>
  )
}

/** Details that don't fit on the card. */
function Details({ agent: { createdAt, config } }: { agent: AgentDefinition }) {
  // An empty or unreadable date gives an invalid Date whose time is NaN. The row is then left out,
  // so that "Invalid Date" is never displayed.
  const created = new Date(createdAt)
  return (
    <dl className="agent-details">
      {!Number.isNaN(created.getTime()) && (
        <>
          <dt>创建于</dt>
          <dd>{created.toLocaleDateString('zh-CN')}</dd>
        </>
      )}
      <dt>可用工具</dt>
      <dd>{config.enabledTools.join('、') || '全部工具'}</dd>
      {config.systemPrompt && (
        <>
          <dt>系统提示词</dt>
          <dd>{config.systemPrompt}</dd>
        </>
      )}
    </dl>
  )
}
