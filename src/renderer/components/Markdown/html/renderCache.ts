import { resultOf } from '../../../storage/indexedDb'
import { pageDatabase } from '../../../storage/pageDatabase'
import { keepLatest } from '../../../../shared/keepLatest'

const MAX_COMPLETE = 300
const MAX_GROWING = 30
const MAX_STORED = 120
const MAX_STORED_LENGTH = 1_500_000
const WRITE_DELAY_MS = 800

/** The HTML of complete texts, by text, the latest at the end. It is stored between sessions. */
const complete = new Map<string, string>()
/** The HTML of growing texts. Kept separately, so that these don't displace complete ones. */
const growing = new Map<string, string>()

const database = pageDatabase('quorvel_markdown_cache', 'renders')
const KEY = 'latest'
let timer: ReturnType<typeof setTimeout> | undefined

interface StoredRenders {
  /** Only the same version uses stored HTML, since another may render texts differently. */
  version: string
  entries: [text: string, html: string][]
}

export const cachedRender = (text: string, isGrowing: boolean): string | undefined =>
  (isGrowing ? growing : complete).get(text)

export function keepRender(text: string, isGrowing: boolean, html: string): void {
  if (isGrowing) return keepLatest(growing, text, html, MAX_GROWING)
  keepLatest(complete, text, html, MAX_COMPLETE)
  timer ??= setTimeout(() => void store().catch(() => {}), WRITE_DELAY_MS)
}

const version = () => window.hostApi?.versions.app ?? ''

/** Stores the latest texts, up to a total length. */
async function store(): Promise<void> {
  timer = undefined
  let length = 0
  const latest = [...complete].slice(-MAX_STORED)
  const tooMuch = latest.findLastIndex(
    ([text, html]) => (length += text.length + html.length) > MAX_STORED_LENGTH,
  )
  const renders: StoredRenders = { version: version(), entries: latest.slice(tooMuch + 1) }
  await database.run('readwrite', async (records) => {
    await resultOf(records.clear())
    records.put(renders, KEY)
  })
}

/** Loads the stored HTML. Until then, or if it fails, texts are rendered again. */
export async function loadRenders(): Promise<void> {
  localStorage.removeItem('quorvel_markdown_cache_v1') // the storage of an earlier version
  const stored = await database.run('readonly', (records) =>
    resultOf<StoredRenders | undefined>(records.get(KEY)),
  )
  if (stored?.version !== version()) return
  for (const [text, html] of stored.entries) complete.set(text, html)
}

if (typeof indexedDB !== 'undefined') void loadRenders().catch(() => {})
