/*
 * Maps the type of a notification to the icon, colour and label that the list and the open view
 * show. An unknown type gets a grey bell and its raw name as the label, so it is still displayed.
 */
import type { IconName } from '../../theme/icons'

interface NoticeType {
  icon: IconName
  /**
   * Any CSS colour; the page puts it into `color-mix`.
   */
  color: string
  label: string
}

/**
 * With a `Map`, a type such as "constructor" finds nothing, while a plain object would return an
 * inherited member.
 */
const NOTIFICATION_TYPES = new Map<string, NoticeType>([
  ['credits_grant', { icon: 'Gift', color: '#52c41a', label: '积分赠送' }],
  ['credits_low', { icon: 'AlertTriangle', color: '#ff4d4f', label: '积分预警' }],
  ['invite_reward', { icon: 'Gift', color: '#1677ff', label: '邀请奖励' }],
  ['system_announce', { icon: 'Megaphone', color: '#1677ff', label: '系统公告' }],
  ['feature_new', { icon: 'Rocket', color: '#722ed1', label: '新功能' }],
  ['maintenance', { icon: 'Wrench', color: '#8c8c8c', label: '系统维护' }],
  ['security', { icon: 'Shield', color: '#fa8c16', label: '安全提醒' }],
  ['usage_limit', { icon: 'Zap', color: '#fa8c16', label: '用量提醒' }],
  ['refund', { icon: 'RotateCcw', color: '#52c41a', label: '退款' }],
])

/** Returns the label and icon for a type. The service may use types that this version doesn't know. */
export const noticeType = (type: string): NoticeType =>
  NOTIFICATION_TYPES.get(type) ?? { icon: 'Bell', color: '#8c8c8c', label: type }
