import type { ConnectionProblem } from '../../../shared/hostApi/models'
import { readAddress, readKey } from '../../../shared/models/address'
import { sameOrigin, serviceAt, serviceOfKey } from '../../../shared/models/services'
import { originOf } from '../../services/models/aiConfig'

/** A connection as it is being entered. */
export interface Draft {
  /** As it was typed. */
  address: string
  /** Unset until the user names one. */
  model?: string
  /** Typed keys by the origin of the service that each is for: empty while there is none. */
  keys: Record<string, string>
}

export const baseUrlIn = ({ address }: Pick<Draft, 'address'>): string => readAddress(address)?.baseUrl ?? ''

/** Another address. A key that was typed before its service was chosen goes along; a settled one stays where it is. */
export function withAddress(draft: Draft, address: string, isKeySettled = false): Draft {
  const [from, to] = [originOf(baseUrlIn(draft)), originOf(baseUrlIn({ address }))]
  const { [from]: typed, ...others } = draft.keys
  const staysThere = typed === undefined || from === to || isKeySettled
  return { ...draft, address, keys: staysThere ? draft.keys : { [to]: typed, ...others } }
}

/** A typed key. Some tell by their form which service they are for; a server of one's own may ask for any. */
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

/** What must still be entered before anything can be asked. */
export function missingIn(entered: {
  address: string
  baseUrl: string
  lacksKey: boolean
  model: string
  /** A local server from which nothing can be chosen. */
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
