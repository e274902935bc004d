import { localTime, type Automation } from './automation'

const now = Date.now()
const common = { status: 'paused', runCount: 0, createdAt: now } as const

/** What a new user finds, to switch on or to learn from. */
export const DEMO_AUTOMATIONS: Automation[] = [
  {
    ...common,
    id: 'auto-demo-1',
    name: '单元测试定时执行',
    prompt: '运行项目单元测试，汇总通过率与失败用例',
    command: '每隔 30 分钟运行单元测试，报告失败用例',
    type: 'loop',
    frequencyType: 'interval',
    intervalNum: 30,
    intervalUnit: 'minutes',
  },
  {
    ...common,
    id: 'auto-demo-2',
    name: '周报自动生成',
    prompt: '生成本周工作计划，列出重点任务与待办',
    command: '每周一早上 10 点生成本周工作计划',
    type: 'cron',
    frequencyType: 'daily',
    dailyTime: '10:00',
    selectedDays: [1],
  },
  {
    ...common,
    id: 'auto-demo-3',
    name: '会议提醒',
    prompt: '提醒我参加今天 16:30 的项目评审会议',
    command: '今天 16:30 提醒参加项目评审会议',
    type: 'remind',
    frequencyType: 'once',
    onceDateTime: localTime(now + 570 * 60_000).slice(0, 16),
  },
]
