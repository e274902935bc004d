import type { ConnectionProblem } from '../../../shared/hostApi/models'
import { readAddress, readKey } from '../../../shared/models/address'
import { sameOrigin } from '../../../shared/addresses'
import { serviceAt, serviceOfKey } from '../../../shared/models/services'
import { originOf } from '../../services/models/aiConfig'

/** A connection that is being entered. */
export interface Draft {
  /** The address as the user typed it. */
  address: string
  /** Undefined until the user chooses a model. */
  model?: string
  /** The typed keys by the origin of their service; "" if no service was chosen yet. */
  keys: Record<string, string>
}

export const baseUrlIn = ({ address }: Pick<Draft, 'address'>): string => readAddress(address)?.baseUrl ?? ''

/**
 * Changes the address. A key that was typed before is moved
 * to the new service, unless its own service has accepted it.
 */
export function withAddress(draft: Draft, address: string, isKeySettled = false): Draft {
  const [from, to] = [originOf(baseUrlIn(draft)), originOf(baseUrlIn({ address }))]
  const { [from]: typed, ...others } = draft.keys
  const staysThere = typed === undefined || from === to || isKeySettled
  return { ...draft, address, keys: staysThere ? draft.keys : { [to]: typed, ...others } }
}

/**
 * Changes the key. If its prefix belongs to another known service, the address changes too, but not for the
 * user's own servers.
 */
export function withKey(draft: Draft, text: string): Draft {
  const service = serviceOfKey(readKey(text))
  const baseUrl = baseUrlIn(draft)
  const mayChange = !baseUrl || serviceAt(baseUrl)
  const isElsewhere = service && !sameOrigin(service.baseUrl, baseUrl)
  const address = mayChange && isElsewhere ? service.baseUrl : draft.address
  return {
    address,
    model: address === draft.address ? draft.model : undefined,
    keys: { ...draft.keys, [originOf(baseUrlIn({ address }))]: text },
  }
}

/** Returns which field the user must still fill in; undefined if none. */
export function missingIn(entered: {
  address: string
  baseUrl: string
  lacksKey: boolean
  model: string
  /** Whether the service is a local server without models. */
  isEmpty: boolean
}): ConnectionProblem | undefined {
  const problem = (field: ConnectionProblem['field'], error: string) => ({
    success: false as const,
    error,
    field,
  })
  const { address, baseUrl, lacksKey, model, isEmpty } = entered
  if (!address.trim()) return problem('address', '请选择一个服务，或填写它的地址')
  if (!baseUrl) return problem('address', '这不是一个地址，应像 https://api.example.com/v1')
  if (lacksKey) return problem('key', `请粘贴 ${serviceAt(baseUrl)?.name} 的 API Key`)
  if (model) return undefined
  return problem('model', isEmpty ? '这里还没有模型：请先运行 ollama pull qwen3' : '请选择或填写模型名')
}
