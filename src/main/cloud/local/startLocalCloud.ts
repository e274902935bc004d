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
import { giveMemoriesToUsers, memoryRoutes, openMemories } from './memoryRoutes'
import { Notices } from './notices'
import { SimulatedPayment } from './SimulatedPayment'
import { createCloudServer, type AccessControl } from './server'
import { phoneRoutes } from './accounts/phoneRoutes'
import { unsupportedRoutes } from './unsupportedRoutes'
import { taskRoutes } from './taskRoutes'
import { Tokens } from './accounts/tokens'
import { wechatRoutes } from './accounts/wechatRoutes'

export interface LocalCloudOptions {
  /** The accounts that `account.*` uses, too. */
  accounts: LocalAccounts
  secrets: SecretStore
  userDataFolder: string
  /** Sends a request to a model. Passed in, because this folder can't import from `models`. */
  completeChat: CompleteChat
  /**
   * The origins of the program's own page, which are the only ones that can read responses. Can be extended later.
   */
  pageOrigins: readonly string[]
  /**
   * Whether to simulate the services of a company, to test their dialogs: text messages, WeChat, credits and
   * invitations.
   */
  simulatedPayment?: boolean
}

export interface LocalCloud {
  url: string
  clientKey: string
  close(): Promise<void>
}

/** Starts the local cloud service, which only this program uses. */
export async function startLocalCloud(options: LocalCloudOptions): Promise<LocalCloud> {
  const { accounts, secrets, userDataFolder, pageOrigins } = options
  const folder = join(userDataFolder, 'local-cloud')
  const tokens = await openTokens(secrets)
  const clientKey = await loadOrCreateSecret(
    secrets,
    'local_cloud_client_key',
    () => `qrv-app-${randomHex(10)}`,
  )
  const gate: AccessControl = { accounts, tokens, clientKey, pageOrigins }
  const notices = new Notices(folder)
  const memories = openMemories(folder)
  const removeRecordsOf = (id: string) =>
    Promise.all([
      notices.removeAllOf(id),
      memories.change((all) => all.filter(({ accountId }) => accountId !== id)),
    ])
  const payment = options.simulatedPayment ? new SimulatedPayment() : undefined
  // A company's service keeps memories for the installation's own account. A failed write is logged.
  if (!payment) await giveMemoriesToUsers(memories, await accounts.all()).catch(() => {})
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
        : unsupportedRoutes),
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

const signingKeysName = 'local_cloud_signing_key'

/**
 * Loads the key that signs the tokens. If it can't be read now, a new one is used for this run. Once the stored one can
 * be read, both are valid, so that nobody who has signed in with either is signed out.
 */
async function openTokens(secrets: SecretStore): Promise<Tokens> {
  const fresh = randomHex(32)
  let isReadable = true
  const stored = await secrets.get(signingKeysName).catch(() => void (isReadable = false))
  const tokens = new Tokens(stored?.split(' ') ?? [fresh])
  const store = () => secrets.set(signingKeysName, tokens.signingKeys.join(' ')).catch(() => {}) // the error is logged
  if (isReadable && !stored) await store()
  if (!isReadable)
    void secrets.all().then(({ [signingKeysName]: later = '' }) => {
      const known = later.split(' ').filter(Boolean)
      if (known.length > 0 && !tokens.hasIssued) return void (tokens.signingKeys = known)
      tokens.signingKeys = [...known, fresh]
      return store()
    })
  return tokens
}

/** Returns a stored secret. Creates it if it doesn't exist, or for this run only if it can't be read. */
async function loadOrCreateSecret(secrets: SecretStore, name: string, make: () => string): Promise<string> {
  try {
    const kept = await secrets.get(name)
    if (kept) return kept
    const fresh = make()
    await secrets.set(name, fresh)
    return fresh
  } catch {
    return make()
  }
}

function randomHex(bytes: number): string {
  return randomBytes(bytes).toString('hex')
}
