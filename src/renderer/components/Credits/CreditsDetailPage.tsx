/*
 * Shows the credit balance, the packs on sale, the granted batches and the transactions, or just a
 * short explanation when the service is private. CreditRecords reads the records once through
 * useCredits and hands the same object to its lists, so one refresh updates them together.
 * Choosing a pack stores its id, which opens the purchase dialog; a completed purchase triggers a
 * refresh.
 */
import { useRef, useState } from 'react'
import { formatCents, getCreditsPer1kTokens } from '../../services/creditsClient'
import { isServicePrivate } from '../../services/serverApi'
import { useBalance } from '../../services/useBalance'
import type { ViewProps } from '../../views'
import { Badge } from '../controls/Badge'
import { Button, IconButton } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { Notice } from '../controls/Notice'
import { Page } from '../controls/layout/Page'
import { EmptyState } from '../controls/lists/EmptyState'
import { Spinner } from '../controls/Spinner'
import { BuyCreditsDialog } from './BuyCreditsDialog'
import { boughtCredits, formatTime } from './creditRecords'
import { formatNumber } from '../../../shared/text/formatNumber'
import { GrantList } from './GrantList'
import { Hint } from './Hint'
import { TransactionList } from './TransactionList'
import { useCredits, type Credits } from './useCredits'
import './credits.css'

/** The user's credit balance, grants and transactions. */
export const CreditsDetailPage = (props: ViewProps) =>
  isServicePrivate ? <NoCredits {...props} /> : <CreditRecords {...props} />

/**
 * A component of its own, so that the hooks that read credits and balance are not run for a
 * private service.
 */
const NoCredits = ({ onNavigate }: ViewProps) => (
  <Page
    className="credits"
    title="积分详情"
    back={<IconButton icon="ArrowLeft" label="返回" onClick={() => onNavigate('chat')} />}
  >
    <EmptyState
      icon="Coins"
      title="在这里使用不扣积分"
      hint="回答由你自己连接的模型给出，费用由它的服务计算。用了多少，看「使用详情」。"
    />
  </Page>
)

function CreditRecords({ onNavigate, onOpenInvite }: ViewProps) {
  const credits = useCredits()
  // Comes from a separate hook, so the balance can appear before the records have been read. A
  // balance of 0 is shown too; only undefined counts as unknown.
  const balance = useBalance()
  // The pack being bought. Undefined keeps the purchase dialog closed, and closing the dialog sets
  // it back.
  const [packId, setPackId] = useState<string>()
  // Marks the transaction list, to which the button below the packs scrolls.
  const records = useRef<HTMLDivElement>(null)
  const isLoading = credits.state === 'loading'
  // Expiry of bought credits is judged at the time of the last refresh, not at the time of
  // rendering. If there is no such time, 0 is used, and grants with a later expiry time all count
  // as valid.
  return (
    <>
      <Page
        className="credits"
        title="积分详情"
        back={<IconButton icon="ArrowLeft" label="返回" onClick={() => onNavigate('chat')} />}
        beside={
          <>
            <p>
              {balance !== undefined && `当前可用 ${formatNumber(balance, 2)} 积分`}
              {balance === undefined && isLoading && '积分加载中…'}
            </p>
            <IconButton
              icon="RefreshCw"
              label="刷新积分详情"
              disabled={isLoading}
              data-busy={isLoading || undefined}
              onClick={credits.refresh}
            />
          </>
        }
      >
        {credits.state === 'failed' && <Notice isError text="积分服务暂时不可用，请稍后重试" />}
        <Card
          title={
            <>
              购买积分
              <Hint label="购买积分说明" text="购买的积分按需充值，单独计量和结算。" />
            </>
          }
        >
          <PackList credits={credits} onBuy={setPackId} />
          {credits.hasRead && (
            <Bought
              {...boughtCredits(credits.grants, credits.refreshedAt ?? 0)}
              onShowAll={() => showFrom(records.current)}
            />
          )}
        </Card>
        <GrantList credits={credits} onOpenInvite={onOpenInvite} />
        <div ref={records}>
          <TransactionList credits={credits} />
        </div>
        <footer>
          <span>刷新时间：{credits.refreshedAt ? formatTime(credits.refreshedAt) : '-'}</span>
          <span>每 1K token 消耗 {getCreditsPer1kTokens()} 积分</span>
        </footer>
      </Page>
      <BuyCreditsDialog
        packs={credits.packs}
        initialPackId={packId}
        onClose={() => setPackId(undefined)}
        onPurchased={credits.refresh}
      />
    </>
  )
}

/**
 * Does nothing while the element is not mounted.
 */
const showFrom = (place: HTMLElement | null) => place?.scrollIntoView({ behavior: 'smooth' })

interface PackListProps {
  credits: Credits
  /**
   * Receives the id of the pack, which the page stores to open the dialog.
   */
  onBuy(packId: string): void
}

/**
 * Before the first successful read there is a spinner while loading and nothing after a failure,
 * which the page reports itself. Later refreshes leave the list in place, as hasRead is checked
 * before the state. An empty list is only called empty once it has been read.
 */
function PackList({ credits: { packs, hasRead, state }, onBuy }: PackListProps) {
  if (!hasRead) return state === 'loading' && <Spinner />
  if (packs.length === 0) return <p className="credits-none">暂无可售积分包</p>
  return (
    <ul className="credits-rows">
      {packs.map(({ id, credits, bonus, priceFen }) => (
        <li key={id}>
          <span>
            {formatNumber(credits)} 积分 {bonus > 0 && <Badge>赠 {formatNumber(bonus)}</Badge>}
          </span>
          <span>¥{formatCents(priceFen)}</span>
          <Button onClick={() => onBuy(id)}>购买</Button>
        </li>
      ))}
    </ul>
  )
}

/**
 * Shows the result of boughtCredits: the number of unexpired grants of the type "recharge" and the
 * sum of what remains in them. Two such grants with 40 left in each give a count of 2 and 80
 * remaining.
 */
function Bought({ count, remaining, onShowAll }: { count: number; remaining: number; onShowAll(): void }) {
  return (
    <div className="credits-foot">
      已购积分：{count} 个 · 剩余 {formatNumber(remaining)}
      <Button kind="quiet" onClick={onShowAll}>
        查看全部 ›
      </Button>
    </div>
  )
}
