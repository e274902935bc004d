/*
 * Shows the notifications as a filtered list and replaces the whole page with a single
 * notification when one is opened. `useNotices` holds the list, the counts and the paging; the
 * only state kept here is which notification is open. Opening one marks it as read in the
 * background, and going back loads the list again from its first page. Both views take icon,
 * colour and label from `noticeType` and the text for the age from `formatNoticeTime`.
 */
import { useState, type CSSProperties } from 'react'
import type { NotificationItem } from '../../services/notificationsClient'
import { isServicePrivate } from '../../services/serverApi'
import { Icon } from '../../theme/Icon'
import type { ViewProps } from '../../views'
import { Badge } from '../controls/Badge'
import { Button, IconButton } from '../controls/buttons/Button'
import { EmptyState } from '../controls/lists/EmptyState'
import { Page } from '../controls/layout/Page'
import { Spinner } from '../controls/Spinner'
import { Tabs } from '../controls/layout/Tabs'
import { useNow } from '../controls/times/useNow'
import { formatNoticeTime } from './noticeTime'
import { noticeType } from './noticeTypes'
import { useNotices, type NoticeFilter } from './useNotices'
import './messages.css'

/** The page with notifications from the cloud service. */
export function MessagesPage({ onNavigate }: ViewProps) {
  // Keeps the notification as it was when clicked, so the open view doesn't depend on the list and
  // stays open even if a reload drops the entry.
  const [open, setOpen] = useState<NotificationItem>()
  const notices = useNotices()
  const { filter, all, unread, isLoading, hasPages, hasMore } = notices
  if (open) {
    // The reload is needed for the filter "unread": `markRead` only changes the flag in the loaded
    // list, so the notification just read would still be shown there. It asks for page 1, so pages
    // added with `loadMore` have to be loaded again.
    const back = () => {
      setOpen(undefined)
      notices.reload()
    }
    return <OpenNotice notice={open} onBack={back} />
  }
  // Marking isn't awaited, so the notification opens at once. `markRead` does nothing if it was
  // read before.
  const read = (notice: NotificationItem) => {
    setOpen(notice)
    void notices.markRead(notice)
  }
  // The button for more appears only if the matches don't fit on one page. With 45 matches and 20
  // per page it works on pages 1 and 2; on page 3, 60 is not below 45, so it stays visible but
  // disabled.
  return (
    <Page
      className="messages"
      title="消息中心"
      back={<IconButton icon="ArrowLeft" label="返回" onClick={() => onNavigate('chat')} />}
      beside={
        <>
          <p>{unread > 0 && `${unread} 条未读`}</p>
          <Tabs
            label="消息筛选"
            choices={[
              { id: 'all', label: `全部 (${all})` },
              { id: 'unread', label: `未读 (${unread})` },
            ]}
            current={filter}
            onChange={notices.choose}
          />
          <Button disabled={unread === 0} onClick={() => void notices.markAllRead()}>
            全部已读
          </Button>
        </>
      }
    >
      <NoticeList notices={notices.notices} isLoading={isLoading} filter={filter} onOpen={read} />
      {hasPages && (
        <Button disabled={isLoading || !hasMore} onClick={() => notices.loadMore()}>
          {hasMore ? '加载更多' : '已加载全部'}
        </Button>
      )}
    </Page>
  )
}

interface NoticeListProps {
  notices: NotificationItem[]
  isLoading: boolean
  filter: NoticeFilter
  onOpen(notice: NotificationItem): void
}

function NoticeList({ notices, isLoading, filter, onOpen }: NoticeListProps) {
  // Read once for the whole list, so that all rows measure their age from the same moment.
  const now = useNow()
  // Must come before the empty state, or the first load would claim that there are no messages.
  // Once there are rows, they stay visible during a reload.
  if (notices.length === 0 && isLoading) return <Spinner />
  if (notices.length === 0)
    return filter === 'unread' ? (
      <EmptyState
        icon="BellOff"
        title="没有未读消息"
        hint="所有消息都已读过，有新通知时会第一时间出现在这里"
      />
    ) : (
      <EmptyState
        icon="BellOff"
        title="暂无消息记录"
        hint={
          isServicePrivate
            ? '本机服务不发消息。自动化的结果在「自动化」的执行记录里。'
            : '积分赠送、余额预警等系统通知会在这里显示'
        }
      />
    )
  return (
    <ul className="notices">
      {notices.map((notice) => {
        const { icon, color, label } = noticeType(notice.type)
        // React writes `false` into a data attribute as text, so `undefined` is used to leave the
        // attribute out for notifications that were read.
        return (
          <li key={notice.id} data-unread={!notice.isRead || undefined}>
            <button type="button" style={colored(color)} onClick={() => onOpen(notice)}>
              <i className="notice-mark">
                <Icon name={icon} size={18} />
              </i>
              <span>
                <strong>{notice.title}</strong>
                <Badge>{label}</Badge>
                <small>{notice.content}</small>
              </span>
              <time>{formatNoticeTime(notice.createdAt, now)}</time>
            </button>
          </li>
        )
      })}
    </ul>
  )
}

function OpenNotice({ notice, onBack }: { notice: NotificationItem; onBack(): void }) {
  const { icon, color, label } = noticeType(notice.type)
  const now = useNow()
  // The clicked list entry is gone when this view appears, so the back button takes the keyboard
  // focus.
  return (
    <Page
      className="messages"
      title="消息中心"
      back={
        <Button autoFocus kind="quiet" icon="ArrowLeft" onClick={onBack}>
          返回消息列表
        </Button>
      }
    >
      <article className="open-notice" style={colored(color)}>
        <header>
          <i className="notice-mark">
            <Icon name={icon} size={18} />
          </i>
          <span>
            Quorvel 助手
            <small>发送至：当前账户</small>
          </span>
          <time>{formatNoticeTime(notice.createdAt, now)}</time>
        </header>
        <h2>{notice.title}</h2>
        <Badge>{label}</Badge>
        <hr />
        <p>{notice.content}</p>
      </article>
      <p className="notice-foot">
        <Icon name="ShieldCheck" size={13} /> 系统消息 · 如有疑问请联系客服
      </p>
    </Page>
  )
}

/** Mixes the colour with the text colour, so that it is readable in all themes. */
const colored = (color: string) =>
  ({ '--notice': `color-mix(in srgb, ${color} 70%, var(--t))` }) as CSSProperties
