import { isSafeForSecrets } from '../../../shared/addresses'
import { serverConfig } from '../../../shared/serverConfig'
import { startLocalCloud, type LocalCloudOptions } from './startLocalCloud'

interface CloudService {
  /** Somebody else's, which knows nothing of this program's page. */
  isForeign: boolean
  close(): Promise<void>
}

/**
 * Settles which cloud service the program uses: the one that the environment names, else the small one of its
 * own. Runs before the first window, whose page reads the address from `serverConfig`.
 */
export async function openCloudService(options: LocalCloudOptions): Promise<CloudService> {
  const { QUORVEL_SERVER_URL: address, QUORVEL_CLIENT_KEY: key = '' } = process.env
  delete process.env.QUORVEL_CLIENT_KEY // every command that the agent runs inherits the rest
  if (!address) {
    const service = await startLocalCloud(options)
    Object.assign(serverConfig, {
      SERVER_URL: service.url,
      EXTERNAL_API_KEY: service.clientKey,
      IS_PRIVATE: !options.simulatedPayment,
    })
    return { isForeign: false, close: service.close }
  }
  const url = address.replace(/\/+$/, '')
  if (!URL.canParse(url) || !isSafeForSecrets(url))
    throw new Error(`QUORVEL_SERVER_URL 必须以 https:// 开头：${url}`)
  Object.assign(serverConfig, { SERVER_URL: url, EXTERNAL_API_KEY: key })
  return { isForeign: true, close: async () => {} }
}
