import { useId, useState, type FormEvent } from 'react'
import { readKey } from '../../../../../shared/models/address'
import { addCustomModel } from '../../../../services/models/customModels'
import { Button } from '../../../controls/buttons/Button'
import { Dialog } from '../../../controls/overlays/Dialog'
import { FormRow, PasswordField, TextField } from '../../../controls/Fields'
import { Segments } from '../../../controls/layout/Tabs'
import { showToast } from '../../../controls/overlays/Toast'
import './customModelDialog.css'

const emptyForm = {
  name: '',
  model: '',
  apiUrl: '',
  apiKey: '',
  toolsEnabled: false,
  imageInput: false,
  reasoning: false,
  maxInputTokens: 'default',
  maxOutputTokens: 'default',
}

const abilities = [
  ['toolsEnabled', '工具调用'],
  ['imageInput', '图片输入'],
  ['reasoning', '推理模式'],
] as const

const limits = [
  ['maxInputTokens', '输入', ['32K', '64K', '128K', '256K', '500K']],
  ['maxOutputTokens', '输出', ['32K', '64K', '128K', '256K']],
] as const

/** Adds a model by its own address and key to the menu. */
export function CustomModelDialog({ onClose }: { onClose(): void }) {
  const [form, setForm] = useState(emptyForm)
  const formId = useId()
  const merge = (fields: Partial<typeof form>) => setForm({ ...form, ...fields })
  const text = (field: 'name' | 'model' | 'apiUrl' | 'apiKey') => ({
    value: form[field],
    onChange: (value: string) => merge({ [field]: value }),
    spellCheck: false,
  })

  const saveCustomModel = async (event: FormEvent) => {
    event.preventDefault()
    const { apiKey, ...fields } = form
    const model = form.model.trim()
    const entry = { ...fields, model, name: form.name.trim() || model, apiUrl: form.apiUrl.trim() }
    const missing = missingIn(entry, apiKey)
    if (missing) return showToast(missing)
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
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" type="submit" form={formId}>
            添加模型
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={saveCustomModel}>
        <FormRow isStacked label="接口地址">
          <TextField {...text('apiUrl')} maxLength={200} placeholder="例如：https://api.example.com/v1" />
        </FormRow>
        <FormRow isStacked label="API Key">
          <PasswordField
            {...text('apiKey')}
            maxLength={200}
            autoComplete="off"
            placeholder="输入你的 API Key"
          />
        </FormRow>
        <FormRow isStacked label="模型名称">
          <TextField
            {...text('model')}
            maxLength={50}
            placeholder="输入模型参数值，例如 gpt-4o 或 openai/gpt-4o"
          />
        </FormRow>
        <FormRow isStacked label="显示名称">
          <TextField {...text('name')} maxLength={50} placeholder="在菜单里怎么称呼它；留空就用模型名称" />
        </FormRow>
        <h3>高级配置</h3>
        <div className="custom-model-abilities">
          {abilities.map(([field, label]) => (
            <label key={field} className={form[field] ? 'checked' : undefined}>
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

function missingIn({ name, model, apiUrl }: Record<'name' | 'model' | 'apiUrl', string>, apiKey: string) {
  if (!name) return '请输入模型名称'
  if (!model) return '请输入模型参数值'
  if (!apiUrl) return '请输入接口地址'
  return apiKey.trim() ? undefined : '请输入 API Key'
}
