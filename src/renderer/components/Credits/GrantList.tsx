/*
 * Lists the granted credits in the order in which they expire, with a usage bar for each batch.
 * The sorting, the usage and the labels come from creditRecords, while GrowingList renders the
 * rows.
 */
import type { CreditGrant } from '../../services/creditsClient'
import { Badge } from '../controls/Badge'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { GrowingList } from '../controls/lists/GrowingList'
import { Spinner } from '../controls/Spinner'
import { byExpiry, formatExpiry, kindLabel, usageOf } from './creditRecords'
import { formatNumber } from '../../../shared/text/formatNumber'
import { Hint } from './Hint'
import type { Credits } from './useCredits'

interface GrantListProps {
  credits: Credits
  /**
   * Called from the empty list, where inviting friends is offered as a way to get credits.
   */
  onOpenInvite(): void
}

/** The batches of granted credits. Each batch has its own expiry time. */
export function GrantList({ credits: { grants, hasRead, state }, onOpenInvite }: GrantListProps) {
  const title = (
    <>
      平台奖励积分
      <Hint
        label="平台奖励积分说明"
        text="来自邀请、活动等平台渠道的积分，按批次独立计量并各自到期。消耗时优先扣减最早到期的批次。"
      />
    </>
  )
  // The message for an empty list waits for hasRead, so that it doesn't appear while loading or
  // after a failed first read. The spinner is also limited to the first read, so a refresh keeps
  // the rows visible.
  return (
    <Card title={title}>
      {!hasRead && state === 'loading' && <Spinner />}
      {hasRead && grants.length === 0 && (
        <p className="credits-none">
          暂无平台奖励积分
          <Button kind="quiet" onClick={onOpenInvite}>
            去邀约获取奖励
          </Button>
        </p>
      )}
      <ul className="credits-rows credits-grants">
        <GrowingList items={byExpiry(grants)} renderItem={(grant) => <Grant key={grant.id} {...grant} />} />
      </ul>
    </Card>
  )
}

/**
 * An amount of 100 with 40 remaining shows as 60/100 with the bar at 60%. An expiry time of null
 * or 0 means that the batch never expires, as in byExpiry. The reason is left out if it equals the
 * label of its type, which would show the same words twice.
 */
function Grant(grant: CreditGrant) {
  const { used, percent } = usageOf(grant)
  return (
    <li className="credits-grant">
      <span>
        {formatNumber(used)}/{formatNumber(grant.amount)}积分 <small>（已用/总量）</small>
      </span>
      <small>到期时间：{grant.expiresAt ? formatExpiry(grant.expiresAt) : '永久有效'}</small>
      <progress max={100} value={percent} aria-label="已用" />
      <small>
        <Badge>{kindLabel(grant.refType)}</Badge> {grant.reason !== kindLabel(grant.refType) && grant.reason}
      </small>
    </li>
  )
}
