/*
 * Shows the loaded credit transactions with a filter, totals and a button for loading more. The
 * filter works only on what useCredits has loaded, so the counts and totals grow with each further
 * load. The same predicates from creditRecords decide the rows, the counts in the tabs and the
 * sums.
 */
import { useState } from 'react'
import type { CreditTransaction } from '../../services/creditsClient'
import { Badge } from '../controls/Badge'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { Spinner } from '../controls/Spinner'
import { Tabs } from '../controls/layout/Tabs'
import { formatTime, isIncome, isSpending, kindLabel, total } from './creditRecords'
import { formatNumber } from '../../../shared/text/formatNumber'
import { MAX_ROWS, type Credits } from './useCredits'

/**
 * A transaction of 0 matches neither income nor spending and appears only under the first filter,
 * so the last two counts need not add up to the first.
 */
const CREDIT_TX_FILTERS = [
  { id: 'all', label: '全部', isShown: () => true },
  { id: 'in', label: '收入', isShown: isIncome },
  { id: 'out', label: '消耗', isShown: isSpending },
] as const

/** The credit transactions, the newest first. */
export function TransactionList({ credits }: { credits: Credits }) {
  const { hasRead, transactions, state, hasMore, hasLoadedMore, loadMore } = credits
  const [filter, setFilter] = useState<(typeof CREDIT_TX_FILTERS)[number]['id']>('all')
  const isLoading = state === 'loading'
  // The lookup can't fail, because the state's type admits only the ids of this list.
  const isShown = CREDIT_TX_FILTERS.find(({ id }) => id === filter)!.isShown
  const shown = transactions.filter(isShown)
  // Counted over all loaded transactions rather than the shown ones, so the numbers stay the same
  // when the filter changes.
  const choices = CREDIT_TX_FILTERS.map(({ id, label, isShown }) => ({
    id,
    label: `${label} ${transactions.filter(isShown).length}`,
  }))
  // The button for more appears if there is more to load or if more has been loaded before. In the
  // second case it stays, disabled, to say that the end is reached; a list that fitted into the
  // first load never shows it.
  return (
    <Card title="积分明细">
      <div className="credits-filter">
        <Tabs label="积分明细筛选" choices={choices} current={filter} onChange={setFilter} />
      </div>
      {transactions.length > 0 && <Summary transactions={transactions} />}
      {!hasRead && isLoading && <Spinner />}
      {hasRead && shown.length === 0 && (
        <p className="credits-none">{transactions.length === 0 ? '暂无记录' : '没有符合筛选条件的记录'}</p>
      )}
      <ul className="credits-rows">
        {shown.map((transaction) => (
          <Transaction key={transaction.id} {...transaction} />
        ))}
      </ul>
      {(hasMore || hasLoadedMore) && (
        <Button className="credits-more" disabled={isLoading || !hasMore} onClick={loadMore}>
          {isLoading && '加载中…'}
          {!isLoading &&
            (hasMore
              ? `加载更多（已显示 ${transactions.length} 条，最多 ${MAX_ROWS} 条）`
              : '已显示全部记录')}
        </Button>
      )}
    </Card>
  )
}

/**
 * Ignores the filter. Since total returns absolute values, spending is positive here and is
 * subtracted: changes of 5, 0, -3 and -4 give an income of 5, a spending of 7 and a net change of
 * -2.
 */
function Summary({ transactions }: { transactions: CreditTransaction[] }) {
  const income = total(transactions.filter(isIncome))
  const spending = total(transactions.filter(isSpending))
  return (
    <p className="credits-summary">
      <span>累计获得 +{formatNumber(income)}</span>
      <span>累计消耗 -{formatNumber(spending)}</span>
      <span>净变动 {signed(income - spending)}</span>
      <span>基于最近 {transactions.length} 条记录</span>
    </p>
  )
}

/**
 * Shows only the first 8 characters of a task's id, and the reason only if it differs from the
 * label. A change of 0 is styled like income, matching the plus sign that signed gives it.
 */
function Transaction({ delta, ref_type, reason, task_id, created_at }: CreditTransaction) {
  return (
    <li>
      <Badge data-income={delta >= 0 || undefined}>{kindLabel(ref_type)}</Badge>
      <span>
        {task_id && <Badge>Agent 任务</Badge>}
        {task_id && ` 任务号 ${task_id.slice(0, 8)}… `}
        {reason !== kindLabel(ref_type) && reason}
      </span>
      <time>{formatTime(created_at)}</time>
      <b data-income={delta >= 0 || undefined}>{signed(delta)}</b>
    </li>
  )
}

/**
 * Adds only the plus sign; the minus sign is part of the formatted negative number.
 */
const signed = (credits: number) => `${credits >= 0 ? '+' : ''}${formatNumber(credits)}`
