import Button from 'antd/es/button'
import Input from 'antd/es/input'
import Modal from 'antd/es/modal'
import { useState } from 'react'
import {
  connectHostedModel,
  getSystemPrompt,
  isHostedModelMissing,
  originOf,
  saveAiConfig,
  setSystemPrompt,
} from '../../services/aiConfig'
import { isVendorEndpoint } from '../../services/serverApi'
import { Icon } from '../../theme/Icon'
import { ThemeProvider } from '../controls/ThemeProvider'
import { ChoiceField } from './ChoiceField'
import { ENDPOINT_PRESETS } from './connections'
import { FormGroup } from './FormGroup'
import { FoundConnections } from './FoundConnections'
import { KeyField } from './KeyField'
import { TestConnection } from './TestConnection'
import { useConnection } from './useConnection'
import './aiSettings.css'

/** Connects the model that answers the user. Mounted anew for each opening, so it starts from what is stored. */
export function AiSettingsDialog({ onClose }: { onClose: () => void }) {
  const { config, found, endpoint, model, apiKey, saveTypedKeys } = useConnection()
  const [prompt, setPrompt] = useState(getSystemPrompt)
  const isHosted = isVendorEndpoint(config.endpoint)
  const lacksModel = !isHosted && !config.model.trim() // a service that doesn't list its models was chosen
  const [isModelAskedFor, askForModel] = useState(false)

  const save = () => {
    if (lacksModel) {
      askForModel(true)
      return document.getElementById('ai-model')?.focus()
    }
    saveTypedKeys()
    saveAiConfig(config)
    connectHostedModel(config)
    setSystemPrompt(prompt)
    onClose()
  }

  return (
    <ThemeProvider>
      <Modal
        open
        width={560}
        style={{ top: '9vh' }}
        title={
          <span className="ai-title">
            <Icon name="Settings2" size={14} />
            API 设置
          </span>
        }
        onCancel={onClose}
        footer={
          <div className="ai-footer">
            <TestConnection key={JSON.stringify(config)} {...config} />
            <Button onClick={onClose}>取消</Button>
            <Button type="primary" onClick={save}>
              保存设置
            </Button>
          </div>
        }
      >
        <div className="ai-form">
          <FoundConnections {...found} />
          <ChoiceField
            id="ai-endpoint"
            label="API 地址"
            placeholder={`自定义 API 地址，如 ${ENDPOINT_PRESETS[1]?.value}`}
            {...endpoint}
          >
            {isHosted && isHostedModelMissing() && (
              <small>还没有连接模型：请先选用或填写一个模型服务，本机服务端会用它来回答。</small>
            )}
            {config.endpoint && !originOf(config.endpoint) && (
              <small className="setting-error">地址应以 http:// 或 https:// 开头</small>
            )}
          </ChoiceField>
          {!isHosted && <KeyField endpoint={config.endpoint} connection={found.chosen} {...apiKey} />}
          <ChoiceField id="ai-model" label="模型" placeholder="自定义模型名，如 qwen-plus" {...model}>
            {isModelAskedFor && lacksModel && <small className="setting-error">请选择或填写模型名</small>}
          </ChoiceField>
          <FormGroup label="System Prompt" htmlFor="ai-prompt">
            <Input.TextArea
              id="ai-prompt"
              rows={4}
              placeholder="设置 AI 的角色和行为..."
              value={prompt}
              onChange={(event) => setPrompt(event.target.value)}
            />
          </FormGroup>
        </div>
      </Modal>
    </ThemeProvider>
  )
}
