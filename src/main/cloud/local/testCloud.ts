/*
 * Runs the local cloud service for tests, in a temporary folder and with secrets kept in memory.
 * `start` creates both and `open` starts a service on them. Requests then go to the address of the
 * current service with its client key. `restart` opens another service on the same folder and
 * secrets, so a test can check what outlasts a restart. `stop` comes last, because it deletes the
 * folder.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { request, type IncomingHttpHeaders } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { serverConfig } from '../../../shared/serverConfig'
import { LocalAccounts } from '../accounts/localAccounts'
import { createCompleteChat } from '../../models/choice/createCompleteChat'
import type { SecretStore } from '../../storage/secrets/secretStore'
import { startLocalCloud, type LocalCloud, type LocalCloudOptions } from './startLocalCloud'

/**
 * The service gets this as its list of page origins, unless a test passes other `pageOrigins`.
 */
export const pageOrigin = 'http://quorvel.localhost'

interface TestRequest {
  method?: string
  body?: unknown
  token?: string
  headers?: Record<string, string>
}

interface Reply {
  success: boolean
  error?: string
  data: ReplyData
}

/** All response fields that the tests use, for any route. */
interface ReplyData {
  id: string
  token: string
  user: { id: string; username: string; phone?: string }
  devCode: string
  usernames: string[]
  balance: number
  code: string
  invitedCount: number
  config: { INVITE_REWARD: number }
  packs: { id: string }[]
  memories: { id: string; content: string }[]
  list: { createdAt: string }[]
  orderId: string
  redirectUrl: string
}

/** A running service with its own folder, and methods that send requests as the page does. */
export class TestCloud {
  private constructor(
    readonly folder: string,
    readonly secrets: SecretStore,
    private options: Partial<LocalCloudOptions>,
    private service: LocalCloud,
  ) {}

  static async start(options: Partial<LocalCloudOptions> = {}): Promise<TestCloud> {
    const folder = await mkdtemp(join(tmpdir(), 'quorvel-cloud-'))
    const secrets = memorySecrets()
    return new TestCloud(folder, secrets, options, await open(folder, secrets, options))
  }

  /**
   * Reads from the current service on each call, because `restart` replaces it and a stored
   * address or key could be out of date.
   */
  get url(): string {
    return this.service.url
  }

  get clientKey(): string {
    return this.service.clientKey
  }

  async restart(): Promise<void> {
    // The old service has to close first, so that two services don't work on the same folder at
    // once.
    await this.service.close()
    this.service = await open(this.folder, this.secrets, this.options)
  }

  async stop(): Promise<void> {
    await this.service.close()
    await rm(this.folder, { recursive: true })
  }

  /** Registers an account and returns its token. */
  async register(username: string): Promise<string> {
    const reply = await this.ask('/api/auth/register', { body: { username, password: 'secret-1' } })
    return reply.data.token
  }

  /**
   * Puts the HTTP status beside the fields of the reply, so a test can check both in one object.
   * The body must be JSON; for other responses, use `fetch` or `raw`.
   */
  async ask(path: string, question: TestRequest = {}) {
    const response = await this.fetch(path, question)
    return { status: response.status, ...((await response.json()) as Reply) }
  }

  /**
   * Without a `method`, a request with a body is a POST and one without is a GET. The given
   * `headers` are applied last, so a test can replace the client key or the content type. The
   * `fetch` called inside is the global function, not this method.
   */
  fetch(path: string, { method, body, token, headers }: TestRequest = {}): Promise<Response> {
    return fetch(this.url + path, {
      method: method ?? (body ? 'POST' : 'GET'),
      headers: {
        'X-API-Key': this.clientKey,
        'Content-Type': 'application/json',
        ...(token && { Authorization: `Bearer ${token}` }),
        ...headers,
      },
      body: body ? JSON.stringify(body) : undefined,
    })
  }

  /** Sends a GET request with headers that `fetch` doesn't allow, such as `Host`. */
  raw(path: string, headers: Record<string, string>) {
    return new Promise<{ status?: number; headers: IncomingHttpHeaders; text: string }>((resolve, reject) => {
      request(this.url + path, { headers }, async (response) => {
        let text = ''
        for await (const piece of response) text += piece
        resolve({ status: response.statusCode, headers: response.headers, text })
      })
        .on('error', reject)
        .end()
    })
  }
}

/**
 * The given options are applied last, so a test can replace any of the defaults, even the accounts
 * or the secrets.
 */
async function open(folder: string, secrets: SecretStore, options: Partial<LocalCloudOptions>) {
  const service = await startLocalCloud({
    accounts: new LocalAccounts(folder),
    secrets,
    userDataFolder: folder,
    pageOrigins: [pageOrigin],
    completeChat: createCompleteChat(),
    ...options,
  })
  // Code that takes the address and key from the shared `serverConfig` now reaches this service.
  // The object is changed in place, so with several services, the one opened last counts.
  Object.assign(serverConfig, { SERVER_URL: service.url, EXTERNAL_API_KEY: service.clientKey })
  return service
}

/**
 * Keeps secrets in a map that lasts as long as the returned object. `TestCloud` passes the same
 * object to each service it opens, so the secrets outlast a restart.
 */
export function memorySecrets(): SecretStore {
  const texts = new Map<string, string>()
  return {
    all: async () => Object.fromEntries(texts),
    get: async (key) => texts.get(key),
    set: async (key, text) => void texts.set(key, text),
    remove: async (key) => void texts.delete(key),
  }
}
