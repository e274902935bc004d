/*
 * Lets the user enter a model's address, key, name and limits, and adds the model after a test
 * request. Submitting first looks for missing fields, then tests the connection, then closes the
 * dialog and stores the model. If the test fails, the error is shown and the next submit adds the
 * model without testing. Any edit clears that state, so changed values are tested again.
 */
import { useId, useState, type FormEvent } from 'react'
import { readKey } from '../../../../../shared/models/address'
import { addCustomModel } from '../../../../services/models/customModels'
import { failure } from '../../../../../shared/result'
import { Notice } from '../../../controls/Notice'
import { Button } from '../../../controls/buttons/Button'
import { Dialog } from '../../../controls/overlays/Dialog'
import { FormRow, PasswordField, TextField } from '../../../controls/Fields'
import { Segments } from '../../../controls/layout/Tabs'
import { showToast } from '../../../controls/overlays/Toast'
import './customModelDialog.css'

/**
 * Also defines the form's type. `merge` copies it instead of changing it, so each new dialog
 * starts from these values.
 */
const emptyForm = {
  name: '',
  model: '',
  apiUrl: '',
  apiKey: '',
  callsTools: true,
  imageInput: false,
  reasoning: false,
  maxInputTokens: 'default',
  maxOutputTokens: 'default',
}

/**
 * The first item of each row is a field of the form, which the checkbox reads and sets.
 */
const abilities = [
  ['callsTools', '工具调用', '取消勾选后，工具写在提示里：适合不支持工具调用的模型'],
  ['imageInput', '图片输入', '模型能看图片'],
  ['reasoning', '推理模式', '请服务让模型先思考再回答'],
] as const

/**
 * The choice "default" is put before these sizes when they are drawn. The form keeps the chosen
 * text, such as "32K", not a number.
 */
const limits = [
  ['maxInputTokens', '输入', ['32K', '64K', '128K', '256K', '500K']],
  ['maxOutputTokens', '输出', ['32K', '64K', '128K', '256K']],
] as const

/** Adds a model with its own address and key to the model menu. */
export function CustomModelDialog({ onClose }: { onClose(): void }) {
  const [form, setForm] = useState(emptyForm)
  // The submit button sits in the dialog's footer, outside the form element, and is tied to it by
  // this id.
  const formId = useId()
  const [isTesting, setTesting] = useState(false)
  /** `isRefused`: the model didn't answer the test request. The user can add it anyway. */
  const [problem, setProblem] = useState<{ text: string; isRefused?: boolean }>()
  const merge = (fields: Partial<typeof form>) => {
    setForm({ ...form, ...fields })
    // Drops the permission to add a refused model, since it applied to the old values.
    setProblem(undefined)
  }
  const text = (field: 'name' | 'model' | 'apiUrl' | 'apiKey') => ({
    value: form[field],
    onChange: (value: string) => merge({ [field]: value }),
    spellCheck: false,
  })

  const saveCustomModel = async (event: FormEvent) => {
    event.preventDefault()
    // The key is split off so that it doesn't end up in `entry`; it is passed on separately.
    const { apiKey, ...fields } = form
    const model = form.model.trim()
    // With the model "gpt-4o" and no display name, the name becomes "gpt-4o" too.
    const entry = { ...fields, model, name: form.name.trim() || model, apiUrl: form.apiUrl.trim() }
    const missing = missingFieldMessage(entry, apiKey)
    if (missing) return setProblem({ text: missing })
    // Skipped on the second submit after a refusal. The entry then keeps the address as typed and
    // gets no provider.
    if (!problem?.isRefused) {
      setTesting(true)
      const answer = await test(entry, readKey(apiKey))
      setTesting(false)
      if (!answer.success) return setProblem({ text: answer.error, isRefused: true })
      const { provider, baseUrl: apiUrl } = answer.data
      // The test reports which provider and address worked, and these replace what was typed.
      Object.assign(entry, { provider, apiUrl })
    }
    // The dialog closes before the model is stored, so the toast has to report the outcome.
    // `isKept` is false if only the key couldn't be saved.
    onClose()
    const isKept = await addCustomModel(entry, readKey(apiKey))
    showToast(isKept ? '自定义模型已添加' : '自定义模型已添加，但密钥没能保存：下次启动后要重新添加')
  }
  return (
    <Dialog
      title="配置自定义模型"
      className="custom-model"
      width={520}
      onClose={onClose}
      footer={
        <>
          <Notice text={problem?.text ?? ''} isError />
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" type="submit" form={formId} disabled={isTesting}>
            {isTesting ? '正在连接…' : problem?.isRefused ? '仍然添加' : '添加模型'}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={saveCustomModel}>
        <FormRow isStacked label="接口地址">
          <TextField {...text('apiUrl')} placeholder="例如：https://api.example.com/v1" />
        </FormRow>
        <FormRow isStacked label="API Key">
          <PasswordField {...text('apiKey')} autoComplete="off" placeholder="输入你的 API Key" />
        </FormRow>
        <FormRow isStacked label="模型名称">
          <TextField {...text('model')} placeholder="输入模型参数值，例如 gpt-4o 或 openai/gpt-4o" />
        </FormRow>
        <FormRow isStacked label="显示名称">
          <TextField {...text('name')} placeholder="在菜单里怎么称呼它；留空就用模型名称" />
        </FormRow>
        <h3>高级配置</h3>
        <div className="custom-model-abilities">
          {abilities.map(([field, label, title]) => (
            <label key={field} title={title} className={form[field] ? 'checked' : undefined}>
              <input
                type="checkbox"
                checked={form[field]}
                onChange={({ target }) => merge({ [field]: target.checked })}
              />
              {label}
            </label>
          ))}
        </div>
        {limits.map(([field, label, sizes]) => (
          <div key={field} className="custom-model-limit">
            <span>{label}</span>
            <Segments
              label={label}
              choices={['default', ...sizes].map((id) => ({
                id,
                label: id === 'default' ? '使用提供商默认值' : id,
              }))}
              current={form[field]}
              onChange={(value) => merge({ [field]: value })}
            />
          </div>
        ))}
      </form>
    </Dialog>
  )
}

/**
 * A rejected call is turned into a failed answer. Otherwise the caller would stop before
 * `setTesting(false)`, and the submit button would stay disabled.
 */
const test = ({ apiUrl: baseUrl, model }: { apiUrl: string; model: string }, apiKey: string) =>
  hostApi.models.testConnection({ provider: 'openai', baseUrl, apiKey, model }).catch(failure)

function missingFieldMessage(
  { name, model, apiUrl }: Record<'name' | 'model' | 'apiUrl', string>,
  apiKey: string,
) {
  // The name has already fallen back to the model, so it is empty only if both fields are blank.
  // The next check applies when just the display name was filled in.
  if (!name) return '请输入模型名称'
  if (!model) return '请输入模型参数值'
  if (!apiUrl) return '请输入接口地址'
  return apiKey.trim() ? undefined : '请输入 API Key'
}
