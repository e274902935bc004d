import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { messageOf } from '../../../shared/result'
import { sendPageEvent } from '../../pageEvents'
import {
  listNotifications,
  markAllNotificationsRead,
  markNotificationRead,
  type NotificationItem,
} from '../../services/notificationsClient'
import { showToast } from '../controls/overlays/Toast'

const PAGE_SIZE = 20

export type NoticeFilter = 'all' | 'unread'

interface Loaded {
  notices: NotificationItem[]
  /** The number of all notifications, even while only unread ones are shown. */
  all: number
  /** The number of notifications that match the filter. */
  total: number
  unread: number
  page: number
}

/** The notifications of the cloud service, loaded page by page. */
export function useNotices() {
  const [filter, setFilter] = useState<NoticeFilter>('all')
  const [loaded, setLoaded] = useState<Loaded>({ notices: [], all: 0, total: 0, unread: 0, page: 1 })
  const [isLoading, setLoading] = useState(true)
  const latest = useRef(0)
  const marking = useRef(Promise.resolve())

  const read = (page = 1, wanted = filter) => {
    const requestId = ++latest.current
    const isLatest = () => requestId === latest.current // false if another request was started
    return marking.current // waits for `markRead`, so that the list is up to date
      .then(() => listNotifications({ page, pageSize: PAGE_SIZE, unreadOnly: wanted === 'unread' }))
      .then(({ list, total, unread }) => {
        if (!isLatest()) return
        // New notifications may have shifted the pages, so some may appear twice.
        setLoaded(({ notices, all }) => ({
          notices: page === 1 ? list : withoutRepeats([...notices, ...list]),
          all: wanted === 'all' ? total : all,
          ...{ total, unread, page },
        }))
        sendPageEvent('notifications:updated')
      })
      .catch((error: unknown) => isLatest() && showToast(messageOf(error) || '加载消息失败'))
      .finally(() => isLatest() && setLoading(false))
  }
  const readFirst = useEffectEvent(() => read())
  useEffect(() => void readFirst(), [])
  const load = (page?: number, wanted?: NoticeFilter) => {
    setLoading(true)
    void read(page, wanted)
  }

  const { notices, all, total, unread, page } = loaded
  return {
    filter,
    choose(wanted: NoticeFilter) {
      setFilter(wanted)
      load(1, wanted)
    },
    notices,
    all,
    unread,
    isLoading,
    hasPages: total > PAGE_SIZE,
    hasMore: page * PAGE_SIZE < total,
    reload: () => load(),
    loadMore: () => load(page + 1),
    async markRead({ id, isRead }: NotificationItem) {
      if (isRead) return
      setLoaded((loaded) => ({
        ...loaded,
        notices: loaded.notices.map((notice) => (notice.id === id ? { ...notice, isRead: true } : notice)),
        unread: Math.max(0, loaded.unread - 1),
      }))
      marking.current = markNotificationRead(id).catch(() => {}) // the next request shows the current state
      await marking.current
      sendPageEvent('notifications:updated')
    },
    async markAllRead() {
      try {
        await markAllNotificationsRead()
      } catch (error) {
        return showToast(messageOf(error) || '操作失败')
      }
      setLoaded((loaded) => ({
        ...loaded,
        notices: loaded.notices.map((notice) => ({ ...notice, isRead: true })),
        unread: 0,
      }))
      sendPageEvent('notifications:updated')
      showToast('已全部标记为已读')
    },
  }
}

const withoutRepeats = (notices: NotificationItem[]): NotificationItem[] => [
  ...new Map(notices.map((notice) => [notice.id, notice])).values(),
]
