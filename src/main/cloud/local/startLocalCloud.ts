import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import type { LocalAccounts } from '../accounts/localAccounts'
import type { SecretStore } from '../../storage/secrets/secretStore'
import { listenOnRememberedPort } from '../../base/program/listenOnRememberedPort'
import { accountRoutes } from './accounts/accountRoutes'
import { administrationRoutes } from './accounts/administrationRoutes'
import { openChatSocket } from './chat/openChatSocket'
import { type CompleteChat, ConnectedModel } from './chat/connectedModel'
import { creditRoutes } from './credits'
import { hostedChatRoutes } from './chat/hostedChatRoutes'
import { invitationRoute } from './accounts/invitationRoute'
import { memoryRoutes, openMemories } from './memoryRoutes'
import { Notices } from './notices'
import { SimulatedPayment } from './SimulatedPayment'
import { createCloudServer, type Gate } from './server'
import { phoneRoutes } from './accounts/phoneRoutes'
import { refusingRoutes } from './refusingRoutes'
import { taskRoutes } from './taskRoutes'
import { Tokens } from './accounts/tokens'
import { wechatRoutes } from './accounts/wechatRoutes'

export interface LocalCloudOptions {
  /** The same ones that `account.*` signs in to. */
  accounts: LocalAccounts
  secrets: SecretStore
  userDataFolder: string
  /** Models lie above this service: how to ask one is handed in. */
  completeChat: CompleteChat
  /** Origins of the program's own page, which alone may read the answers. One may be added later. */
  pageOrigins: readonly string[]
  /** Plays the company that others run it for, to try out its dialogs: text messages, WeChat, credits, invitations. */
  simulatedPayment?: boolean
}

export interface LocalCloud {
  url: string
  clientKey: string
  close(): Promise<void>
}

/** The cloud service of an installation that has no other: on this machine, for this program alone. */
export async function startLocalCloud(options: LocalCloudOptions): Promise<LocalCloud> {
  const { accounts, secrets, userDataFolder, pageOrigins } = options
  const folder = join(userDataFolder, 'local-cloud')
  const tokens = new Tokens(await keptSecret(secrets, 'local_cloud_signing_key', () => randomHex(32)))
  const clientKey = await keptSecret(secrets, 'local_cloud_client_key', () => `qrv-app-${randomHex(10)}`)
  const gate: Gate = { accounts, tokens, clientKey, pageOrigins }
  const notices = new Notices(folder)
  const memories = openMemories(folder)
  const removeRecordsOf = (id: string) =>
    Promise.all([
      notices.removeAllOf(id),
      memories.change((all) => all.filter(({ accountId }) => accountId !== id)),
    ])
  const payment = options.simulatedPayment ? new SimulatedPayment() : undefined
  let port = 0
  const model = new ConnectedModel(secrets, options.completeChat, () => port)

  const server = createCloudServer(
    [
      ...accountRoutes({ accounts, tokens, notices, isSimulation: payment !== undefined, removeRecordsOf }),
      ...(payment
        ? [
            ...phoneRoutes(accounts),
            ...wechatRoutes({ accounts, tokens, pageOrigins }),
            ...creditRoutes(accounts, payment),
            ...payment.routes,
            invitationRoute,
          ]
        : refusingRoutes),
      ...notices.routes,
      ...memoryRoutes(memories),
      ...taskRoutes(),
      ...hostedChatRoutes(model),
      ...administrationRoutes,
    ],
    gate,
  )
  const sockets = openChatSocket(server, { gate, model })
  port = await listenOnRememberedPort(server, join(folder, 'service.json'))

  return {
    url: `http://127.0.0.1:${port}`,
    clientKey,
    close: () =>
      new Promise((closed) => {
        for (const client of sockets.clients) client.terminate()
        server.close(() => closed())
        server.closeAllConnections()
      }),
  }
}

async function keptSecret(secrets: SecretStore, name: string, make: () => string): Promise<string> {
  const kept = await secrets.get(name)
  if (kept) return kept
  const fresh = make()
  await secrets.set(name, fresh)
  return fresh
}

function randomHex(bytes: number): string {
  return randomBytes(bytes).toString('hex')
}
