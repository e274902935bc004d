/*
 * Provides three paused sample automations, one for each kind of schedule: an interval, a weekly
 * time on Mondays and a single reminder at the next 16:30.
 */
import { nextTimeOfDay, type Automation } from './automation'

/**
 * The time is taken once, when the module is loaded. The interval counts from it as long as it has
 * no `lastRun`.
 */
const common = { status: 'paused', runCount: 0, createdAt: Date.now() } as const

/** Examples for new users. They are switched off at first. */
export const DEMO_AUTOMATIONS: Automation[] = [
  {
    ...common,
    id: 'auto-demo-1',
    name: '单元测试定时执行',
    prompt: '运行项目单元测试，汇总通过率与失败用例',
    type: 'loop',
    frequencyType: 'interval',
    intervalNum: 30,
    intervalUnit: 'minutes',
  },
  {
    ...common,
    id: 'auto-demo-2',
    name: '周报自动生成',
    prompt: '汇总上周的工作，写成周报，列出重点与待办',
    type: 'cron',
    frequencyType: 'daily',
    dailyTime: '10:00',
    selectedDays: [1],
  },
  {
    ...common,
    id: 'auto-demo-3',
    name: '会议提醒',
    prompt: '提醒我参加 16:30 的项目评审会议',
    type: 'remind',
    frequencyType: 'once',
    onceDateTime: nextTimeOfDay('16:30'),
  },
]
