/*
 * Renders the usage page from the usage store's totals and records, and from cached-token counts
 * that are fetched from the main process. Today's figures aren't stored: each render computes them
 * from the records and the time that useNow gives. The account card gets its user from the session
 * by itself. Clearing asks first and then calls only resetUsage; the cached-token counts are
 * fetched once per mount, so clearing doesn't load them again.
 */
import { useEffect, useState } from 'react'
import { shortCount } from '../../../shared/text/shortCount'
import { getCurrentUser, maskPhone, refreshCurrentUser } from '../../services/session/authSession'
import { useCurrentUser } from '../../services/session/useCurrentUser'
import { isServicePrivate } from '../../services/serverApi'
import { useUsageStore } from '../../stores/useUsageStore'
import type { ViewProps } from '../../views'
import { Badge } from '../controls/Badge'
import { Button, IconButton } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { Figures } from '../controls/layout/Figures'
import { askIfSure } from '../controls/overlays/ask'
import { useNow } from '../controls/times/useNow'
import { Page } from '../controls/layout/Page'
import { Hours } from './Hours'
import { usageOfToday } from './usageFigures'
import './usage.css'

/**
 * The balance at which the meter is full.
 */
const ALLOWANCE = 100_000

/** The page with the usage that was counted on this computer. */
export function UsagePage({ onNavigate }: ViewProps) {
  const { totalTokens, totalRequests, balanceTokens, records, resetUsage } = useUsageStore()
  const today = usageOfToday(records, useNow())
  const cached = useCacheCounts()
  // A balance of 25,000 gives 25; one above the allowance, such as 150,000, is held at 100, the
  // meter's maximum.
  const left = Math.min(100, Math.round((balanceTokens / ALLOWANCE) * 100))
  const clear = async () => {
    // Nothing is reset unless the answer is truthy, so the await has to come before the call.
    if (await askIfSure('确定清空所有使用统计吗？此操作不可恢复。', '清空')) resetUsage()
  }
  return (
    <Page
      className="usage"
      title="使用详情"
      back={<IconButton icon="ArrowLeft" label="返回" onClick={() => onNavigate('chat')} />}
      beside={
        <>
          <p />
          <Button title="清空本地使用统计" onClick={() => void clear()}>
            清空统计
          </Button>
        </>
      }
    >
      <Account />
      <Figures
        figures={[
          ['累计 Token 用量', shortCount(totalTokens)],
          ['今日 Token 用量', shortCount(today.tokens)],
          ['累计 AI 请求次数', totalRequests],
          ['今日 AI 请求次数', today.requests],
        ]}
      />
      <Card title="提示缓存命中（OpenAI 兼容桥接）">
        <Figures
          figures={[
            ['今日缓存命中 Token', shortCount(cached.today)],
            ['累计缓存命中 Token', shortCount(cached.total)],
          ]}
        />
        <p>
          命中的 token 来自上游 <code>prompt_tokens_details.cached_tokens</code>
          ，不计入本次实际消耗，可大幅降低重复上下文的成本。
        </p>
      </Card>
      {!isServicePrivate && (
        <Card title={`账户余额（Token 额度） ${shortCount(balanceTokens)}`}>
          <meter min={0} max={100} value={left} aria-label="剩余额度" />
          <p>
            剩余额度 {left}% · 今日请求 {today.requests} 次（上限 100 次）
          </p>
          <p>在本机计算，与积分无关，用完也能继续使用。</p>
        </Card>
      )}
      <Card title="今日各时段请求次数">
        <Hours counts={today.hourly} />
        {today.requests === 0 && <p>今日暂无请求记录</p>}
      </Card>
    </Page>
  )
}

/**
 * Shows the cached user at once and asks for a fresh one on mount. Without a user it renders
 * nothing, but the refresh still runs, because the effect stands before the early return.
 */
function Account() {
  const user = useCurrentUser()
  // The void matters: React takes what an effect returns as its cleanup, and a promise is not a
  // function.
  useEffect(() => void refreshCurrentUser(), [])
  if (!user) return null
  // A missing or unreadable date gives an invalid Date, whose getTime is NaN; the line with the
  // date is then left out below.
  const since = new Date(user.createdAt as string | number)
  return (
    <section className="card usage-account">
      {user.avatar ? (
        <img src={user.avatar} alt="" referrerPolicy="no-referrer" />
      ) : (
        <b>{[...user.nickname][0]}</b>
      )}
      <div>
        <strong>{user.nickname}</strong>
        <small>{user.phone ? `手机号 ${maskPhone(user.phone)}` : user.username || user.id}</small>
      </div>
      <Badge>{user.loginMethod === 'wechat' ? '微信登录' : '账号登录'}</Badge>
      {user.phone && <Badge>已绑定手机号</Badge>}
      {!Number.isNaN(since.getTime()) && <small>注册于 {since.toLocaleDateString('sv')}</small>}
    </section>
  )
}

/** Returns the cached tokens that the main process has counted; 0 if that fails. */
function useCacheCounts() {
  const [counts, setCounts] = useState({ today: 0, total: 0 })
  useEffect(() => {
    // Read once on mount, outside React's state; without a user the id is undefined.
    const id = getCurrentUser()?.id
    // Both answers are awaited together. One with success false zeroes only its own figure, while
    // a rejected call skips the update and leaves both at their initial 0.
    void Promise.all([hostApi.billing.usageToday(id), hostApi.billing.stats(id)])
      .then(([today, stats]) =>
        setCounts({
          today: today.success ? today.data.cacheRead : 0,
          total: stats.success ? stats.data.cacheReadTotal : 0,
        }),
      )
      .catch(() => {})
  }, [])
  return counts
}
