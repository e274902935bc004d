import { useEffect, useId, useState, type FormEvent } from 'react'
import type { ConnectionRequest } from '../../pageEvents'
import { getSystemPrompt, setSystemPrompt } from '../../services/models/aiConfig'
import { Icon } from '../../theme/Icon'
import { Button } from '../controls/buttons/Button'
import { Dialog } from '../controls/overlays/Dialog'
import { TextArea } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { focusEntry } from './Entry'
import { KeyField } from './KeyField'
import { ModelField } from './ModelField'
import { ServiceField } from './ServiceField'
import { useConnecting } from './useConnecting'
import { useConnection } from './useConnection'
import './aiSettings.css'

interface AiSettingsProps {
  request?: ConnectionRequest
  onClose(): void
}

/**
 * The dialog for connecting a model. It is mounted again
 * for each opening, so it starts with the stored settings.
 */
export function AiSettingsDialog({ request, onClose }: AiSettingsProps) {
  const connection = useConnection(request)
  const [prompt, setPrompt] = useState(getSystemPrompt)
  const lacksOnlyKey = request?.address !== undefined
  useEffect(() => {
    if (lacksOnlyKey) focusEntry('key')
  }, [lacksOnlyKey])
  const { problem, isTesting, connect, store } = useConnecting(connection, () => {
    setSystemPrompt(prompt)
    onClose()
  })
  const isRefused = problem !== undefined && !connection.missing
  const formId = useId()
  const submit = (event: FormEvent) => {
    event.preventDefault()
    connect()
  }
  const { error = '', field } = problem ?? connection.refusal ?? {}
  const fieldProps = (name: typeof field) => ({ connection, problem: field === name ? error : undefined })
  const { forwardedTo } = connection

  return (
    <Dialog
      title={
        <>
          <Icon name="Settings2" size={14} />
          API 设置
        </>
      }
      className="ai-settings"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Notice text={field ? '' : error} isError />
          {isRefused ? <Button onClick={store}>仍然保存</Button> : <Button onClick={onClose}>取消</Button>}
          <Button kind="primary" type="submit" form={formId} disabled={isTesting}>
            {isTesting ? '正在连接…' : isRefused ? '再试一次' : '保存设置'}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        {request && <p className="ai-reason">{request.reason}</p>}
        <ServiceField {...fieldProps('address')} />
        {!connection.isHosted && <KeyField {...fieldProps('key')} />}
        {forwardedTo ? (
          <p>
            {`本机服务端自己没有模型：它把问题转给最近连接的 ${forwardedTo.model}（${new URL(forwardedTo.baseUrl).host}），用的是你自己的密钥。`}
          </p>
        ) : (
          <ModelField {...fieldProps('model')} />
        )}
        <p>连接保存在这台电脑上：在这里登录的每个账号都用它。</p>
        <details>
          <summary>System Prompt</summary>
          <TextArea
            rows={4}
            aria-label="System Prompt"
            placeholder="设置 AI 的角色和行为..."
            value={prompt}
            onChange={setPrompt}
          />
        </details>
      </form>
    </Dialog>
  )
}
