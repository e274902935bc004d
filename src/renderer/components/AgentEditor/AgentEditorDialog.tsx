import { useEffect, useId, useState, type FormEvent } from 'react'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import type { ToolListEntry } from '../../../shared/tools'
import { customModels } from '../../services/customModels'
import { allModels } from '../../stores/useModelPresetsStore'
import { Button } from '../controls/buttons/Button'
import { FormRow, Select, TextArea, TextField } from '../controls/Fields'
import { useDraft } from '../controls/useDraft'
import { Dialog } from '../controls/overlays/Dialog'
import { showToast } from '../controls/overlays/Toast'
import { connectionTo } from '../../services/chosenModel'
import { AGENT_COLOR_OPTIONS, AGENT_ICON_OPTIONS, fieldsOf, formOf, temperatureHint } from './agentForm'
import { AgentIcon } from './AgentIcon'
import { saveAgent } from '../../stores/agents/customAgents'
import './agentEditor.css'

const risks = { low: '只读', medium: '可写', high: '高风险' }

/** Makes an agent with a role, a model and tools of its own, or changes one. */
export function AgentEditorDialog({ agent, onClose }: { agent?: AgentDefinition; onClose(): void }) {
  const { form, change, drop } = useDraft(`agent ${agent?.id}`, () => formOf(agent))
  /** All that it could be given now: servers and plugins come and go. */
  const [tools, setTools] = useState<ToolListEntry[]>([])
  const [isSaving, setSaving] = useState(false)
  const formId = useId()
  useEffect(() => {
    void hostApi.tools.list().then((answer) => answer.success && setTools(answer.data))
  }, [])
  const { enabledTools } = form
  const hasAll = tools.length > 0 && tools.every(({ name }) => enabledTools.includes(name))
  const had = (tools.length > 0 && agent?.config.enabledTools) || []
  const unlisted = had.filter((name) => tools.every((tool) => tool.name !== name))

  const saveCustomAgent = async (event: FormEvent) => {
    event.preventDefault()
    if (!form.name.trim()) return showToast('请输入智能体名称')
    setSaving(true)
    const answer = await saveAgent(fieldsOf(form), agent?.id)
    setSaving(false)
    if (!answer.success) return showToast(`保存失败：${answer.error || '未知错误'}`)
    showToast(agent ? '智能体已更新' : '智能体已创建')
    leave()
  }
  const leave = () => {
    drop()
    onClose()
  }
  return (
    <Dialog
      title={agent ? '编辑智能体' : '新建智能体'}
      className="agent-editor"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button onClick={leave}>取消</Button>
          <Button kind="primary" type="submit" form={formId} disabled={isSaving}>
            {agent ? '保存修改' : '创建智能体'}
          </Button>
        </>
      }
    >
      <form id={formId} noValidate onSubmit={saveCustomAgent}>
        <FormRow isStacked label="智能体名称 *">
          <TextField
            value={form.name}
            maxLength={20}
            placeholder="例如：代码审查专家、前端开发助手..."
            onChange={(name) => change({ name })}
          />
        </FormRow>
        <div className="agent-icons" role="group" aria-label="图标">
          {AGENT_ICON_OPTIONS.map((icon) => (
            <button
              key={icon}
              type="button"
              aria-label={icon}
              aria-pressed={icon === form.icon}
              onClick={() => change({ icon })}
            >
              <AgentIcon icon={icon} />
            </button>
          ))}
        </div>
        <div className="agent-colors" role="group" aria-label="颜色">
          {AGENT_COLOR_OPTIONS.map(({ name, value }) => (
            <button
              key={value}
              type="button"
              title={name}
              aria-label={name}
              aria-pressed={value === form.color}
              style={{ color: value }}
              onClick={() => change({ color: value })}
            />
          ))}
        </div>
        <FormRow isStacked label="描述">
          <TextArea
            rows={2}
            value={form.description}
            maxLength={100}
            placeholder="描述这个智能体的用途和能力..."
            onChange={(description) => change({ description })}
          />
        </FormRow>
        <FormRow isStacked label="模型">
          <Select
            options={modelsFor(form.model)}
            value={form.model}
            onChange={(model) => change(modelNamed(model))}
          />
        </FormRow>
        <FormRow isStacked label="系统提示词（可选）— 选中该智能体后作为角色设定注入执行">
          <TextArea
            rows={3}
            value={form.systemPrompt}
            placeholder="定义智能体的角色和行为规则，例如：你是资深代码审查专家，只关注正确性与边界条件..."
            onChange={(systemPrompt) => change({ systemPrompt })}
          />
        </FormRow>
        <div className="agent-numbers">
          <FormRow isStacked label="温度 (0-2)">
            <TextField
              type="number"
              min={0}
              max={2}
              step={0.1}
              value={form.temperature}
              onChange={(temperature) => change({ temperature })}
            />
            <span>{temperatureHint(form.temperature)}</span>
          </FormRow>
          <FormRow isStacked label="最大迭代">
            <TextField
              type="number"
              min={0}
              value={form.maxIterations}
              onChange={(maxIterations) => change({ maxIterations })}
            />
            <span>0 = 无限制</span>
          </FormRow>
        </div>
        <label className="agent-approval">
          <input
            type="checkbox"
            checked={form.autoApproveTools}
            onChange={({ target }) => change({ autoApproveTools: target.checked })}
          />
          <span>
            自动审批工具调用（不再弹窗确认，直接执行）
            <small>
              不勾选时，写文件、运行命令之前先问你，两分钟没有回答就继续。不能撤销的操作总会等你同意。
            </small>
          </span>
        </label>
        <h3>
          可用工具 <small>（不选 = 使用全部工具）</small>
          <Button
            kind="quiet"
            onClick={() => change({ enabledTools: hasAll ? [] : tools.map(({ name }) => name) })}
          >
            {hasAll ? '取消全选' : '全选'}
          </Button>
        </h3>
        <div className="agent-tools">
          {tools.length === 0 && <p>正在加载工具列表…</p>}
          {[...unlisted.map(asUnlisted), ...tools].map(({ name, description, securityLevel }) => (
            <label key={name} title={description}>
              <input
                type="checkbox"
                checked={enabledTools.includes(name)}
                onChange={({ target }) =>
                  change({
                    enabledTools: target.checked
                      ? [...enabledTools, name]
                      : enabledTools.filter((each) => each !== name),
                  })
                }
              />
              {name} {securityLevel && <em data-risk={securityLevel}>{risks[securityLevel]}</em>}
              <small>{description}</small>
            </label>
          ))}
        </div>
      </form>
    </Dialog>
  )
}

/** Of a server or plugin that is gone or not yet there, say. */
const asUnlisted = (name: string) => ({
  name,
  description: '工具列表里现在没有它',
  securityLevel: undefined,
})

const namedModels = () => allModels().filter(({ id }) => id !== CHOSEN_MODEL)

const modelNamed = (model: string) => ({
  model,
  provider:
    namedModels().find(({ id }) => id === model)?.provider ??
    (model === CHOSEN_MODEL ? CHOSEN_MODEL : 'custom'),
})

/** Those that can answer, and the agent's own in any case. */
function modelsFor(current: string) {
  const reached = [
    ...namedModels().filter(connectionTo),
    ...customModels().map(({ model, name }) => ({ id: model, name })),
  ]
  const options = [
    { id: CHOSEN_MODEL, label: '随对话里选择的模型' },
    ...reached.map(({ id, name }) => ({ id, label: name })),
  ]
  const isOffered = options.some(({ id }) => id === current)
  return isOffered
    ? options
    : [...options, { id: current, label: `${current}（未连接，先用对话里选择的模型）` }]
}
