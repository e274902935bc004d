import { formatRelativeTime } from '../controls/times/relativeTime'

/** The service writes its time without a zone; what reads as no date stays as it is. */
export function formatNoticeTime(createdAt: string | number, now: number): string {
  const text = String(createdAt)
  const iso = `${text.replace(' ', 'T')}${text.includes('Z') ? '' : 'Z'}`
  const time = typeof createdAt === 'number' ? createdAt : Date.parse(iso)
  return Number.isNaN(time) ? text : formatRelativeTime(time, now, ' ')
}
