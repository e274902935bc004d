import { isSafeForSecrets } from '../../../shared/addresses'
import { serverConfig } from '../../../shared/serverConfig'
import { startLocalCloud, type LocalCloudOptions } from './startLocalCloud'

interface CloudService {
  /** Whether it is an external service, which doesn't know the origin of this program's page. */
  isExternal: boolean
  close(): Promise<void>
}

/**
 * Selects the cloud service: the one from the environment, or else the local one. Has to run before the first window
 * opens, because its page reads the URL from `serverConfig`.
 */
export async function openCloudService(options: LocalCloudOptions): Promise<CloudService> {
  const { QUORVEL_SERVER_URL: address, QUORVEL_CLIENT_KEY: key = '' } = process.env
  delete process.env.QUORVEL_CLIENT_KEY // otherwise every command that the agent runs would inherit it
  if (!address) {
    const service = await startLocalCloud(options)
    Object.assign(serverConfig, {
      SERVER_URL: service.url,
      EXTERNAL_API_KEY: service.clientKey,
      IS_PRIVATE: !options.simulatedPayment,
      IS_BUILT_IN: true,
    })
    return { isExternal: false, close: service.close }
  }
  const url = address.replace(/\/+$/, '')
  if (!URL.canParse(url) || !isSafeForSecrets(url))
    throw new Error(`QUORVEL_SERVER_URL 必须以 https:// 开头：${url}`)
  Object.assign(serverConfig, { SERVER_URL: url, EXTERNAL_API_KEY: key })
  return { isExternal: true, close: async () => {} }
}
