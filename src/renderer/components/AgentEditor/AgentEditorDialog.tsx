import { useId, useState, type FormEvent } from 'react'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { Button } from '../controls/buttons/Button'
import { FormRow, Select, TextArea, TextField } from '../controls/Fields'
import { useDialogDraft } from '../controls/useDraft'
import { Dialog } from '../controls/overlays/Dialog'
import { showToast } from '../controls/overlays/Toast'
import {
  AGENT_COLOR_OPTIONS,
  AGENT_ICON_OPTIONS,
  fieldsOf,
  formOf,
  temperatureHint,
  type AgentForm,
} from './agentForm'
import { AgentIcon } from './AgentIcon'
import { modelChoices, modelNamed } from './modelChoices'
import { ToolChoice } from './ToolChoice'
import { saveAgent } from '../../stores/agents/customAgents'
import './agentEditor.css'

/** The dialog for creating or changing an agent. */
export function AgentEditorDialog({ agent, onClose }: { agent?: AgentDefinition; onClose(): void }) {
  const { form, change, leave } = useDialogDraft(`agent ${agent?.id}`, () => formOf(agent), onClose)
  const [isSaving, setSaving] = useState(false)
  const formId = useId()

  const saveCustomAgent = async (event: FormEvent) => {
    event.preventDefault()
    if (!form.name.trim()) return showToast('请输入智能体名称')
    setSaving(true)
    const result = await saveAgent(fieldsOf(form), agent?.id)
    setSaving(false)
    if (!result.success) return showToast(`保存失败：${result.error || '未知错误'}`)
    showToast(agent ? '智能体已更新' : '智能体已创建')
    leave()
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
        <Look {...form} onChange={change} />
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
            options={modelChoices(form.model)}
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
        <ToolChoice
          enabledTools={form.enabledTools}
          before={agent?.config.enabledTools}
          onChange={(enabledTools) => change({ enabledTools })}
        />
      </form>
    </Dialog>
  )
}

interface LookProps extends Pick<AgentForm, 'icon' | 'color'> {
  onChange(changes: Partial<AgentForm>): void
}

const Look = ({ icon, color, onChange }: LookProps) => (
  <>
    <div className="agent-icons" role="group" aria-label="图标">
      {AGENT_ICON_OPTIONS.map((option) => (
        <button
          key={option.icon}
          type="button"
          title={option.name}
          aria-label={option.name}
          aria-pressed={option.icon === icon}
          onClick={() => onChange({ icon: option.icon })}
        >
          <AgentIcon icon={option.icon} />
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
          aria-pressed={value === color}
          style={{ color: value }}
          onClick={() => onChange({ color: value })}
        />
      ))}
    </div>
  </>
)
