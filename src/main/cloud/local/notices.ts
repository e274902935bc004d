/*
 * Keeps the notifications of all accounts in one stored list, newest first, and pushes new ones to
 * the pages that listen. A new notice is written to the list first and then sent to the open
 * streams of its account, so the stream carries what is new while the list route gives the
 * history. The routes pick notices by the signed-in account, and `asSent` gives the list and the
 * stream the same form. The open streams live in memory only, so pages have to connect again after
 * a restart.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { StoredList } from '../../base/files/storedList'
import { openEventStream, HttpError, type Call, type Route } from './routes'

/** A browser allows only six connections to one host for all windows, and each window opens a stream. */
const maxStreams = 3

interface StoredNotice {
  id: string
  accountId: string
  type: string
  title: string
  content: string
  isRead: boolean
  createdAt: number
}

interface OpenStream {
  accountId: string
  send: (name: string, data: unknown) => void
  end: () => void
}

/** Stores the notifications of each account, and sends new ones to the connected pages. */
export class Notices {
  private readonly notices: StoredList<StoredNotice>
  private readonly streams = new Set<OpenStream>()

  constructor(folder: string) {
    this.notices = new StoredList(join(folder, 'notices.json'), isNotice)
  }

  async add(accountId: string, text: Pick<StoredNotice, 'type' | 'title' | 'content'>): Promise<void> {
    const notice = { id: randomUUID(), accountId, ...text, isRead: false, createdAt: Date.now() }
    // Stored before it is sent, so a page that reloads its list on the event finds the notice
    // there. New ones go in front because paging relies on that order.
    await this.notices.change((notices) => [notice, ...notices])
    for (const stream of this.streams)
      if (stream.accountId === accountId) stream.send('notification', asSent(notice))
  }

  async removeAllOf(id: string): Promise<void> {
    await this.notices.change((notices) => notices.filter(({ accountId }) => accountId !== id))
  }

  readonly routes: Route[] = [
    {
      method: 'GET',
      path: '/api/notifications',
      access: 'account',
      handle: async ({ account, query }) => {
        const own = (await this.notices.all()).filter(({ accountId }) => accountId === account.id)
        const unread = own.filter(({ isRead }) => !isRead)
        const wanted = query.get('unread') === '1' ? unread : own
        // A missing, zero or unreadable size becomes 20, and the rest is held between 1 and 100:
        // "500" gives 100, "-5" gives 1. Pages count from 1, so page 3 with size 20 starts at
        // index 40.
        const size = Math.min(Math.max(Number(query.get('pageSize')) || 20, 1), 100)
        const start = (Math.max(Number(query.get('page')) || 1, 1) - 1) * size
        const list = wanted.slice(start, start + size).map(asSent)
        // `total` follows the filter, for paging, while `unread` counts the whole account
        // whichever page or filter is asked for.
        return { list, total: wanted.length, unread: unread.length }
      },
    },
    {
      method: 'PUT',
      path: '/api/notifications/read-all',
      access: 'account',
      handle: ({ account }) => this.markRead((notice) => notice.accountId === account.id),
    },
    {
      method: 'PUT',
      path: '/api/notifications/:id/read',
      access: 'account',
      handle: async ({ account, params }) => {
        // The account is compared too, so the id of another account's notice gives the same 404 as
        // an unknown id.
        const isMeant = (notice: StoredNotice) => notice.id === params.id && notice.accountId === account.id
        if (!(await this.notices.all()).some(isMeant)) throw new HttpError(404, '没有这条消息')
        await this.markRead(isMeant)
      },
    },
    {
      method: 'GET',
      path: '/api/notifications/stream',
      access: 'account',
      serve: (call) => this.listen(call),
    },
  ]

  private async markRead(isMeant: (notice: StoredNotice) => boolean): Promise<void> {
    await this.notices.change((notices) =>
      notices.map((notice) => (isMeant(notice) ? { ...notice, isRead: true } : notice)),
    )
  }

  private listen({ account, response, signal }: Call): void {
    // A `Set` iterates in insertion order, so the first entry is the oldest stream. The limit
    // counts the streams of all accounts together.
    const [oldest] = this.streams
    if (oldest && this.streams.size >= maxStreams) {
      // Removed at once, because the abort listener below runs only after the connection has
      // closed. That later delete then finds nothing and does no harm.
      this.streams.delete(oldest)
      oldest.end()
    }
    const stream = { accountId: account.id, send: openEventStream(response), end: () => response.end() }
    this.streams.add(stream)
    signal.addEventListener('abort', () => this.streams.delete(stream))
  }
}

/**
 * Leaves out the account id and turns the time into UTC text without a zone: 1700000000000 becomes
 * "2023-11-14 22:13:20".
 */
function asSent(stored: StoredNotice) {
  const { accountId: _, createdAt, ...notice } = stored
  return { ...notice, createdAt: new Date(createdAt).toISOString().slice(0, 19).replace('T', ' ') }
}

function isNotice(value: unknown): value is StoredNotice {
  const notice = value as Partial<StoredNotice> | null
  return typeof notice?.id === 'string' && typeof notice.createdAt === 'number'
}
