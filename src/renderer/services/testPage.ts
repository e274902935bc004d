import { vi } from 'vitest'

type Reply = { status?: number; body?: unknown; stream?: string }
type Answer = Reply | Error
type Route = Answer | ((request: SentRequest) => Answer | Promise<Answer>)

export interface SentRequest {
  method: string
  url: string
  headers: Record<string, string>
  body: unknown
  signal?: AbortSignal | null
}

export const SERVER = 'http://cloud.test'
export const accepted = (data?: unknown): Reply => ({ body: { success: true, data } })
export const refused = (status: number, error?: string, data?: unknown): Reply => ({
  status,
  body: { success: false, error, data },
})

/**
 * Creates a page for tests: a window, plain and protected
 * storage, and a cloud service with prepared responses.
 */
export function createTestPage(stored: Record<string, string> = {}, plain: Record<string, string> = {}) {
  const secrets = new Map(Object.entries(stored))
  const plainEntries = new Map(Object.entries(plain))
  const otherWindows = new Set<(change: { key: string; text: string | null }) => void>()
  const wechatListeners = new Set<(status: unknown) => void>()
  const routes = new Map<string, Route>()
  const requests: SentRequest[] = []

  const protectedStorage = {
    getAll: vi.fn(() => Promise.resolve({ entries: Object.fromEntries(secrets), isComplete: true })),
    set: vi.fn((key: string, text: string) => Promise.resolve(void secrets.set(key, text))),
    remove: vi.fn((key: string) => Promise.resolve(void secrets.delete(key))),
    onChanged: (listener: (change: { key: string; text: string | null }) => void) => {
      otherWindows.add(listener)
      return () => otherWindows.delete(listener)
    },
    onReadable: () => () => {},
  }
  const hostApi = {
    serverConfig: { SERVER_URL: SERVER, EXTERNAL_API_KEY: 'client-key' },
    protectedStorage,
    wechat: {
      getConfig: vi.fn((): Promise<unknown> => Promise.resolve({ success: false, error: '' })),
      beginLogin: vi.fn((): Promise<unknown> => Promise.resolve({ success: false, error: '' })),
      cancel: vi.fn(() => Promise.resolve({ success: true })),
      onStatus: (listener: (status: unknown) => void) => {
        wechatListeners.add(listener)
        return () => wechatListeners.delete(listener)
      },
    },
    serverAuth: { setToken: vi.fn(() => Promise.resolve(true)) },
  }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { hostApi }))
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => plainEntries.get(key) ?? null,
    setItem: (key: string, text: string) => plainEntries.set(key, text),
    removeItem: (key: string) => plainEntries.delete(key),
  })
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    const request: SentRequest = {
      method: init.method ?? 'GET',
      url: url.replace(SERVER, ''),
      headers: Object.fromEntries(new Headers(init.headers)),
      body: typeof init.body === 'string' ? JSON.parse(init.body) : undefined,
      signal: init.signal,
    }
    requests.push(request)
    const route = routes.get(`${request.method} ${request.url}`) ?? refused(404)
    const reply = typeof route === 'function' ? await route(request) : route
    if (reply instanceof Error) throw reply
    return new Response(reply.stream ?? JSON.stringify(reply.body), { status: reply.status ?? 200 })
  })

  return {
    hostApi,
    secrets,
    plainEntries,
    requests,
    sent: () => requests.map(({ method, url }) => `${method} ${url}`),
    answer: (request: string, route: Route) => void routes.set(request, route),
    reportWechat(status: object) {
      for (const listener of wechatListeners) listener(status)
    },
    /** Simulates that another window stores or removes an entry. */
    changeElsewhere(key: string, text: string | null) {
      if (text === null) secrets.delete(key)
      else secrets.set(key, text)
      for (const listener of otherWindows) listener({ key, text })
    },
  }
}

/** Loads the service modules again, as after a page load. */
export async function loadServices() {
  vi.resetModules()
  const storage = await import('../storage/protectedStorage')
  await storage.loadProtectedStorage(50)
  return {
    storage,
    server: await import('./serverApi'),
    auth: await import('./session/authSession'),
    credits: await import('./creditsClient'),
    memories: await import('./memoriesClient'),
    notifications: await import('./notificationsClient'),
    ai: await import('./models/aiConfig'),
    settings: await import('../storage/settingsDb'),
    accountRequest: (await import('./accountRequest')).accountRequest,
  }
}
