/*
 * Reads the user's notifications from the cloud service, marks them as read and follows new ones.
 * Ordinary requests go through authorizedFetch, which obtains the device token first, and readData
 * then unpacks the reply.
 */
import { watchEvents } from './watchEvents'
import { API_ENDPOINTS, authorizedFetch, pathId } from './serverApi'
import { httpFailure, readData } from './cloudReply'

export interface NotificationItem {
  id: string
  type: string
  title: string
  content: string
  isRead: boolean
  createdAt: string | number
}

interface NotificationPage {
  list: NotificationItem[]
  total: number
  unread: number
}

const base = API_ENDPOINTS.notifications

export async function listNotifications(
  wanted: { page?: number; pageSize?: number; unreadOnly?: boolean } = {},
): Promise<NotificationPage> {
  // Because of ||, a page or page size of 0 also becomes the default, 1 or 20.
  const query = new URLSearchParams({
    page: String(wanted.page || 1),
    pageSize: String(wanted.pageSize || 20),
    ...(wanted.unreadOnly && { unread: '1' }),
  })
  const response = await authorizedFetch(`${base}?${query}`)
  return readData(response, httpFailure(response))
}

/**
 * Being async, this turns the exception that pathId throws for an empty id into a rejected
 * promise.
 */
export const markNotificationRead = async (id: string) => mark(`${pathId(id)}/read`)

export const markAllNotificationsRead = () => mark('read-all')

export async function getUnreadCount(): Promise<number> {
  // The count comes with any page, so one item is enough. A failed request counts as 0 unread.
  const page = await listNotifications({ pageSize: 1 }).catch(() => null)
  return page?.unread ?? 0
}

/** Calls the callback with each new notification, until the service closes the stream. */
export const subscribeNotifications = (callback: (notice: NotificationItem) => void) =>
  watchEvents(`${base}/stream`, 'notification', callback)

async function mark(path: string): Promise<void> {
  await readData(await authorizedFetch(`${base}/${path}`, { method: 'PUT' }), '标记已读失败')
}
