/*
 * Provides the ready-made automations and the names of their categories. A template is plain data:
 * newForm copies its title, prompt and schedule into a form, which the user can still change
 * before anything is created. Schedules name only the fields that differ from the form's defaults,
 * and the every helper shortens those that repeat at an interval.
 */
import type { IntervalUnit } from '../../stores/automations/automation'
import type { IconName } from '../../theme/icons'
import type { AutomationForm } from './automationForm'

export interface AutomationTemplate {
  /**
   * Must be unique, since the list of templates uses it as the React key.
   */
  id: string
  /**
   * Also becomes the initial name of the automation.
   */
  title: string
  /**
   * Shown on the card only. The agent gets the prompt, so anything it must know belongs there.
   */
  description: string
  icon: IconName
  /**
   * Tied to the keys of TEMPLATE_CATEGORIES, so a category without a label is a type error.
   */
  category: keyof typeof TEMPLATE_CATEGORIES
  /** The instruction for each run. */
  prompt: string
  /** A one-time template runs when the clock next shows `dailyTime`. */
  schedule: Partial<AutomationForm>
}

/**
 * The order of these keys doesn't set the order of the tabs, which follows the first template of
 * each category.
 */
export const TEMPLATE_CATEGORIES = {
  'ci-cd': 'CI/CD',
  monitor: '监控',
  report: '报告',
  reminder: '提醒',
  data: '数据',
}

/**
 * Makes the schedule for a fixed interval: every(5, 'minutes') sets intervalNum to 5 and
 * intervalUnit to "minutes". It leaves out selectedDays, so the form's default of all days
 * applies.
 */
const every = (intervalNum: number, intervalUnit: IntervalUnit): Partial<AutomationForm> => ({
  frequencyType: 'interval',
  intervalNum,
  intervalUnit,
})

/**
 * The cards appear in this order. A weekly run is written as a daily one with a single selected
 * day, as in the weekly report with [1] for Monday. A one-time template gives only a dailyTime,
 * because a fixed date would soon be in the past. Each schedule must pass problemOf, which a test
 * checks for the whole list.
 */
export const AUTOMATION_TEMPLATES: AutomationTemplate[] = [
  {
    id: 'tpl-1',
    title: 'CI/CD 流水线监控',
    description: '定期检查 CI 流水线状态，汇总失败用例',
    icon: 'RefreshCw',
    category: 'ci-cd',
    prompt: '检查一下流水线状态，汇总失败用例并通知我',
    schedule: every(5, 'minutes'),
  },
  {
    id: 'tpl-2',
    title: 'PR 审查提醒',
    description: '定时扫描新 PR，列出待审查清单',
    icon: 'Eye',
    category: 'ci-cd',
    prompt: '检查有没有新的 PR 需要我审查',
    schedule: every(1, 'hours'),
  },
  {
    id: 'tpl-3',
    title: '单元测试定时执行',
    description: '每隔一段时间运行单元测试，报告失败用例',
    icon: 'FlaskConical',
    category: 'ci-cd',
    prompt: '运行单元测试，报告失败用例',
    schedule: every(30, 'minutes'),
  },
  {
    id: 'tpl-4',
    title: '数据库健康检查',
    description: '监控数据库连接池、响应时间、慢查询',
    icon: 'Database',
    category: 'monitor',
    prompt: '检查数据库连接池状态和慢查询日志',
    schedule: every(10, 'minutes'),
  },
  {
    id: 'tpl-5',
    title: '服务健康探活',
    description: '定期 Ping 后端服务，异常时发送告警',
    icon: 'Heart',
    category: 'monitor',
    prompt: '检查后端服务是否正常响应，异常时通知我',
    schedule: every(1, 'minutes'),
  },
  {
    id: 'tpl-6',
    title: '服务器资源监控',
    description: '监控 CPU/内存/磁盘，超过阈值时告警',
    icon: 'BarChart3',
    category: 'monitor',
    prompt: '检查服务器 CPU 和内存使用率，超过 80% 通知我',
    schedule: every(5, 'minutes'),
  },
  {
    id: 'tpl-7',
    title: '周报自动生成',
    description: '每周一生成上周工作总结报告',
    icon: 'FileEdit',
    category: 'report',
    prompt: '汇总上周的工作，写成周报',
    schedule: { frequencyType: 'daily', dailyTime: '10:00', selectedDays: [1] },
  },
  {
    id: 'tpl-8',
    title: '代码提交统计',
    description: '按人汇总昨日代码提交量和变更行数',
    icon: 'TrendingUp',
    category: 'report',
    prompt: '统计昨天的代码提交量，按人汇总',
    schedule: { frequencyType: 'daily', dailyTime: '09:00' },
  },
  {
    id: 'tpl-9',
    title: '竞品动态追踪',
    description: '定期抓取竞品网站更新内容',
    icon: 'Search',
    category: 'data',
    prompt: '抓取竞品网站更新内容并生成对比报告',
    schedule: every(2, 'hours'),
  },
  {
    id: 'tpl-10',
    title: '会议提醒',
    description: '在指定时间提醒你参加重要会议',
    icon: 'AlarmClock',
    category: 'reminder',
    prompt: '提醒我参加项目评审会议',
    schedule: { frequencyType: 'once', dailyTime: '16:30' },
  },
  {
    id: 'tpl-11',
    title: '日报提醒',
    description: '每天下班前提醒你写工作日报',
    icon: 'ClipboardList',
    category: 'reminder',
    prompt: '提醒我写今天的工作日报',
    schedule: { frequencyType: 'daily', dailyTime: '18:00' },
  },
  {
    id: 'tpl-12',
    title: 'GitHub Trending 抓取',
    description: '提取 AI 相关热门项目摘要',
    icon: 'Star',
    category: 'data',
    prompt: '拉取 GitHub Trending，提取 AI 相关项目摘要',
    schedule: every(4, 'hours'),
  },
]
