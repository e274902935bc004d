/*
 * Sorts conversation summaries into day groups for display, and cuts such groups down to a total
 * number of conversations.
 */
import type { ConversationSummary } from '../../../shared/conversation'

const DAY_MS = 24 * 60 * 60 * 1000

export interface ConversationGroup {
  label: string
  conversations: ConversationSummary[]
}

/** Newest first, under the days they were last active on. */
export function groupByDay(conversations: ConversationSummary[], now: Date): ConversationGroup[] {
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate()).getTime()
  // The order matters, because find takes the first limit that a conversation reaches. The last
  // limit accepts any remaining time.
  const groups = [
    { label: '今天', since: today },
    { label: '昨天', since: today - DAY_MS },
    { label: '最近 7 天', since: today - 6 * DAY_MS },
    { label: '更早', since: -Infinity },
  ].map((group) => ({ ...group, conversations: [] as ConversationSummary[] }))
  for (const conversation of conversations.toSorted((a, b) => b.lastActivityAt - a.lastActivityAt)) {
    groups.find(({ since }) => conversation.lastActivityAt >= since)?.conversations.push(conversation)
  }
  return groups.filter((group) => group.conversations.length > 0)
}

/** The groups with only so many conversations in all. */
export function withFirst(groups: ConversationGroup[], count: number): ConversationGroup[] {
  // Counts down across the groups: with a count of 3, groups of 2 and 4 keep 2 and 1, and later
  // groups are dropped.
  let left = count
  return groups.flatMap((group) => {
    const conversations = group.conversations.slice(0, left)
    left -= conversations.length
    return conversations.length > 0 ? { ...group, conversations } : []
  })
}
