/*
 * Shows a token total that opens a card with its breakdown, by pointer or by keyboard focus.
 * `useHovered` holds the anchor and the open state, `splitUsage` calculates the categories, and
 * `Figure` draws each of them.
 */
import type { TokenUsage } from '../../../../../../shared/agent/usage'
import { formatNumber } from '../../../../../../shared/text/formatNumber'
import { Icon } from '../../../../../theme/Icon'
import { HoverCard, useHovered, type HoverCardProps } from '../../../../controls/overlays/HoverCard'
import { splitUsage } from './splitUsage'

/** Shows the number of tokens. Pointing at it shows the details. */
export function TokenCount({ usage, about }: { usage: TokenUsage; about: string }) {
  // Only the anchor is read from `hovered`. The card gets the current `usage`, so its numbers
  // follow an answer that is still growing.
  const { hovered, enter, leave, cardProps } = useHovered<TokenUsage>()
  return (
    <span
      className="token-count"
      tabIndex={0}
      onPointerEnter={({ currentTarget }) => enter(usage, currentTarget)}
      onFocus={({ currentTarget }) => enter(usage, currentTarget)}
      onPointerLeave={leave}
      onBlur={leave}
    >
      <Icon name="Hash" size={11} /> tokens <b>{about + formatNumber(usage.total)}</b>
      {hovered && <TokenUsagePopover usage={usage} anchor={hovered.anchor} {...cardProps} />}
    </span>
  )
}

/**
 * The popover supplies the card's content itself, so callers can't pass `children`.
 */
interface TokenUsagePopoverProps extends Omit<HoverCardProps, 'children'> {
  usage: TokenUsage
}

function TokenUsagePopover({ usage, ...card }: TokenUsagePopoverProps) {
  // For 5000 input tokens with 4000 read from the cache and 500 written, `misses` is 500, the rate
  // reads 80.0% and the bar is split 80/10/10. With 700 output tokens, 200 of them reasoning,
  // `reply` is 500.
  const { input, hits, misses, writes, output, reasoning, reply, hitRate, bar } = splitUsage(usage)
  return (
    <HoverCard className="token-usage" {...card}>
      <header>
        Token 消耗明细
        <span>
          总计 <b>{formatNumber(usage.total)}</b>
        </span>
      </header>
      <dl>
        <Figure label="输入" kind="input" value={input} isMain />
        <Figure label="缓存命中" kind="hit" value={hits} />
        <Figure label="缓存未命中" kind="miss" value={misses} />
        <Figure label="缓存写入" kind="write" value={writes} />
      </dl>
      <dl>
        <Figure label="输出" kind="output" value={output} isMain />
        <Figure label="思考过程" value={reasoning} />
        <Figure label="回复内容" value={reply} />
      </dl>
      <p className="token-rate">
        <Icon name="Zap" size={12} /> 缓存命中率 <b>{hitRate.toFixed(1)}%</b>
      </p>
      <div className="token-bar">
        {(['hit', 'write', 'miss'] as const).map((kind) => (
          <i key={kind} data-kind={kind} style={{ width: `${bar[kind]}%` }} />
        ))}
      </div>
      <p className="token-legend">
        <i data-kind="hit" /> 命中
        <i data-kind="write" /> 写入
        <i data-kind="miss" /> 未命中
      </p>
    </HoverCard>
  )
}

interface FigureProps {
  label: string
  /** The kind of tokens, which determines the colour of the dot. */
  kind?: string
  value: number
  /**
   * Marks the total of a list; the figures below it are its parts.
   */
  isMain?: boolean
}

/**
 * `undefined` removes the `data-main` attribute. React would write `false` as the text "false",
 * which a `[data-main]` selector still matches.
 */
const Figure = ({ label, kind, value, isMain }: FigureProps) => (
  <div data-main={isMain || undefined}>
    <dt>
      {kind && <i data-kind={kind} />}
      {label}
    </dt>
    <dd>{formatNumber(value)}</dd>
  </div>
)
