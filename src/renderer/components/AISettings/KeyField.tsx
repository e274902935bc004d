import Input from 'antd/es/input'
import type { DetectedConnection } from '../../../shared/hostApi/models'
import { isKeyExposed } from '../../services/aiConfig'
import { FormGroup } from './FormGroup'

interface KeyFieldProps {
  endpoint: string
  connection: DetectedConnection | undefined
  value: string
  onChange: (key: string) => void
}

export function KeyField({ endpoint, connection, value, onChange }: KeyFieldProps) {
  return (
    <FormGroup label="API Key" htmlFor="ai-key">
      <Input.Password
        id="ai-key"
        autoComplete="off"
        placeholder={hintFor(connection)}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value && isKeyExposed(endpoint) && (
        <small className="setting-error">
          这个地址不加密：密钥会以明文发送到另一台机器，请尽量使用 https://
        </small>
      )}
    </FormGroup>
  )
}

function hintFor(connection: DetectedConnection | undefined): string {
  if (connection?.hasKey) return '已使用环境变量中的密钥，无需填写'
  return connection ? '本机服务不需要密钥' : 'sk-xxxxxxxxxxxxxxxxxxxxxxxx'
}
