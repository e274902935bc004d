import { useEffect, useState } from 'react'
import type { ToolListEntry } from '../../../shared/tools'
import { Button } from '../controls/buttons/Button'

const risks = { low: '只读', medium: '可写', high: '高风险' }

interface ToolChoiceProps {
  enabledTools: string[]
  /** The tools that the agent could use so far. */
  before?: string[]
  onChange(enabledTools: string[]): void
}

/** Selects the tools that an agent may use. */
export function ToolChoice({ enabledTools, before = [], onChange }: ToolChoiceProps) {
  /** The tools that are available now. They change with MCP servers and plugins. */
  const [listed, setListed] = useState<ToolListEntry[]>([])
  useEffect(() => {
    void hostApi.tools.list().then((result) => result.success && setListed(result.data))
  }, [])
  const tools = listed.filter(({ isAlwaysOffered }) => !isAlwaysOffered)
  const names = tools.map(({ name }) => name)
  const hasAll = tools.length > 0 && names.every((name) => enabledTools.includes(name))
  const isGone = (name: string) => listed.every((tool) => tool.name !== name)
  const gone = listed.length > 0 ? before.filter(isGone) : []
  const choices: ChoosableTool[] = [...gone.map(unavailableTool), ...tools]
  const toggle = (name: string, isOn: boolean) =>
    onChange(isOn ? [...enabledTools, name] : enabledTools.filter((each) => each !== name))
  return (
    <>
      <h3>
        可用工具 <small>（不选 = 使用全部工具）</small>
        <Button kind="quiet" onClick={() => onChange(hasAll ? [] : names)}>
          {hasAll ? '取消全选' : '全选'}
        </Button>
      </h3>
      <div className="agent-tools">
        {tools.length === 0 && <p>正在加载工具列表…</p>}
        {choices.map(({ name, display, securityLevel, note }) => (
          <label key={name} title={name}>
            <input
              type="checkbox"
              checked={enabledTools.includes(name)}
              onChange={({ target }) => toggle(name, target.checked)}
            />
            {display?.label ?? name}{' '}
            {securityLevel && <em data-risk={securityLevel}>{risks[securityLevel]}</em>}
            <small>{note ?? (isShared(display?.label, tools) ? name : '')}</small>
          </label>
        ))}
      </div>
    </>
  )
}

/** Keeps a tool that isn't available now, because its server or plugin may return. */
const unavailableTool = (name: string): ChoosableTool => ({ name, note: '工具列表里现在没有它' })

interface ChoosableTool extends Partial<ToolListEntry> {
  name: string
  note?: string
}

/** Returns whether several tools have this label. Their names are then shown too. */
const isShared = (label: string | undefined, tools: ToolListEntry[]) =>
  tools.filter(({ display }) => display?.label === label).length > 1
