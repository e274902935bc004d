import { serviceAt } from '../../../shared/models/services'
import { isKeyExposed } from '../../services/models/aiConfig'
import { PasswordField } from '../controls/Fields'
import { Entry } from './Entry'
import type { Connection } from './useConnection'

const KEY_FORM = 'sk-xxxxxxxxxxxxxxxxxxxxxxxx'

export function KeyField({ connection, problem }: { connection: Connection; problem: string | undefined }) {
  const { key, config, hasEnvironmentKey } = connection
  const { name, keyPage } = serviceAt(config.endpoint) ?? {}
  const exposed =
    key && isKeyExposed(config.endpoint)
      ? '这个地址不加密：密钥会以明文发送到另一台机器，请尽量使用 https://'
      : undefined
  return (
    <Entry field="key" label="API Key" problem={problem ?? exposed}>
      <PasswordField
        autoComplete="off"
        placeholder={problem ? KEY_FORM : hintFor(connection)}
        aria-invalid={Boolean(problem)}
        value={key}
        onChange={connection.typeKey}
      />
      {keyPage && !key && !hasEnvironmentKey && (
        <small>
          还没有 Key？
          <a href={keyPage} target="_blank" rel="noreferrer">
            到 {name} 创建一个
          </a>
        </small>
      )}
    </Entry>
  )
}

function hintFor({ hasEnvironmentKey, config }: Connection): string {
  if (hasEnvironmentKey) return '已使用环境变量中的密钥，无需填写'
  return config.provider === 'ollama' ? '本机服务不需要密钥' : KEY_FORM
}
