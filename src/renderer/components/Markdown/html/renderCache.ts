import { resultOf } from '../../../storage/indexedDb'
import { pageDatabase } from '../../../storage/pageDatabase'
import { keepLatest } from '../../../../shared/keepLatest'

const MAX_ENTRIES = 300
const MAX_UNFINISHED = 30
const MAX_STORED = 120
const MAX_STORED_LENGTH = 1_500_000
const WRITE_DELAY_MS = 800

const VERSION_KEY = 'version'

/** The HTML of complete texts, the oldest first. It is stored between sessions. */
const markdownRenderCache = new Map<string, string>()
/** The HTML of growing texts. Kept separately, so that these don't displace complete ones. */
const unfinished = new Map<string, string>()

const database = pageDatabase('quorvel_markdown_cache', 'renders')
let timer: ReturnType<typeof setTimeout> | undefined

const entriesOf = (key: string) => (key.startsWith('f|') ? markdownRenderCache : unfinished)

export const cachedRender = (key: string): string | undefined => entriesOf(key).get(key)

export function keepRender(key: string, html: string): void {
  const entries = entriesOf(key)
  keepLatest(entries, key, html, entries === markdownRenderCache ? MAX_ENTRIES : MAX_UNFINISHED)
  if (entries === markdownRenderCache) scheduleMarkdownCachePersist()
}

function scheduleMarkdownCachePersist(): void {
  timer ??= setTimeout(() => void store().catch(() => {}), WRITE_DELAY_MS)
}

/** Stored HTML is only used by the same version, since another may render texts differently. */
const version = () => window.hostApi?.versions.app ?? ''

async function store(): Promise<void> {
  timer = undefined
  let length = 0
  const kept: [string, string][] = []
  for (const entry of [...markdownRenderCache].slice(-MAX_STORED)) {
    length += entry[0].length + entry[1].length
    if (length > MAX_STORED_LENGTH && kept.length > 0) break
    kept.push(entry)
  }
  await database.run('readwrite', async (renders) => {
    await resultOf(renders.clear())
    for (const [key, html] of [...kept, [VERSION_KEY, version()] as const]) renders.put(html, key)
  })
}

/** Loads the stored HTML. Until then, or if it fails, texts are rendered again. */
export async function loadRenders(): Promise<void> {
  localStorage.removeItem('quorvel_markdown_cache_v1') // the storage of an earlier version
  const [keys, values] = await database.run('readonly', (renders) =>
    Promise.all([resultOf(renders.getAllKeys()), resultOf<string[]>(renders.getAll())]),
  )
  const stored = new Map(keys.map((key, at) => [String(key), values[at]!]))
  if (stored.get(VERSION_KEY) !== version()) return
  stored.delete(VERSION_KEY)
  for (const [key, html] of stored) markdownRenderCache.set(key, html)
}

if (typeof indexedDB !== 'undefined') void loadRenders().catch(() => {})
