import { formatRelativeTime } from '../controls/times/relativeTime'

/**
 * Formats a time of the service, which sends UTC without a time zone. Invalid values are returned unchanged.
 */
export function formatNoticeTime(createdAt: string | number, now: number): string {
  const text = String(createdAt)
  const iso = `${text.replace(' ', 'T')}${text.includes('Z') ? '' : 'Z'}`
  const time = typeof createdAt === 'number' ? createdAt : Date.parse(iso)
  return Number.isNaN(time) ? text : formatRelativeTime(time, now, ' ')
}
