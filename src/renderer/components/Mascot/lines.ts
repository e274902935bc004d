/*
 * Holds the mascot's spoken lines grouped by occasion, the tips, and the sentences that report how
 * a task ended. A caller looks up an occasion, passes its lines to the random picker and shows the
 * result for that occasion's duration. The shortcut labels inside the texts are worked out once,
 * while the module loads, so the window has to exist by then.
 */
import type { EndState } from '../../stores/tasks/agentTask'
import { keysLabel } from '../../../bridge/menuBar/menuKeys'

/**
 * Without a host API the comparison is false, so the labels are those for platforms other than
 * macOS.
 */
const keys = (text: string) => keysLabel(text, window.hostApi?.platform === 'darwin')

interface Occasion {
  lines: readonly string[]
  shownMs: number
}

/** What the mascot says on each occasion, and for how long it is shown. */
export const OCCASIONS = {
  greeting: { lines: ['我是小栖，任务结束时会告诉你。点 ✕ 就能收起我。'], shownMs: 6000 },
  click: {
    lines: [
      '汪！想新建任务吗？点左侧「新增任务」就行～',
      '嘿嘿，被你摸到了～有任务随时交给我哦',
      '今天也要元气满满地干活呀，汪！',
      `在编辑器里试试 ${keys('CmdOrCtrl+Shift+P')}，可以呼出命令面板哦`,
      '可以按住我拖到喜欢的位置～',
      '左侧是任务列表，我帮你盯着进度呢',
      '右键点我，选 💡 可以翻看使用小贴士',
      '汪呜～你的任务我都会认真执行的！',
    ],
    shownMs: 4200,
  },
  firstMove: {
    lines: ['哇——飞起来啦！喜欢把我放哪儿就放哪儿，下次我还会待在那儿哦～'],
    shownMs: 5600,
  },
  move: { lines: ['搬到新家咯～这里视野不错！', '汪！换个地方更有干劲了'], shownMs: 3400 },
  inWay: { lines: ['这里会挡住你干活，我还是待在原来的地方吧～'], shownMs: 4200 },
  home: { lines: ['回到老地方啦～'], shownMs: 3600 },
  feed: {
    lines: ['嗷呜～谢谢投喂，能量 +1！', '汪呜！吃饱了，干活更起劲啦～', '这是我最爱的肉肉，汪！'],
    shownMs: 4200,
  },
  pet: { lines: ['嘿嘿，好痒好痒～', '汪汪！再挠我就要摇尾巴啦', '开心到转圈圈～'], shownMs: 4000 },
  idle: {
    lines: [
      '完成的任务，记得看看结果哦～',
      '累了就歇会儿，任务我会帮你盯着的',
      '把重复的活儿交给「自动化」，省下的时间喝杯咖啡吧',
      '想知道用了多少 Token？左下角菜单的「使用详情」里有哦',
    ],
    shownMs: 5200,
  },
} satisfies Record<string, Occasion>

export type OccasionName = keyof typeof OCCASIONS

/**
 * Shared by all occasions and kept outside React, so it survives a remount of the mascot.
 */
let lastPicked = ''

/** Returns a random line, but never the same one twice in a row. */
export function pickLine(lines: readonly string[]): string {
  const at = Math.floor(Math.random() * lines.length)
  // A repeat is replaced by the next line, wrapping at the end: with three lines, a repeated index
  // 2 gives index 0. A single line wraps to itself and is said again. The list must not be empty,
  // or there is no line to return.
  lastPicked = (lines[at] === lastPicked ? lines[(at + 1) % lines.length] : lines[at])!
  return lastPicked
}

/** Longer titles are shortened, so that the outcome stays visible. */
const TITLE_LENGTH = 12

export function taskEndLine(status: EndState, title: string): string {
  // A title of 13 characters becomes its first 12 plus an ellipsis, while one of 12 stays whole.
  // Without a title, the sentence speaks of the task alone.
  const name = title.length > TITLE_LENGTH ? `${title.slice(0, TITLE_LENGTH)}…` : title
  const task = name ? `任务「${name}」` : '任务'
  if (status === 'completed') return `🎉 ${task}完成啦！小栖已经帮你搞定咯～`
  if (status === 'answered') return `${task}有回答了，去看看吧～`
  if (status === 'waiting') return `${task}在等你回答～`
  if (status === 'cancelled') return `🛑 ${task}已取消，有需要随时再喊小栖～`
  // Every end state not handled above is reported as a failure, so a new state needs its own
  // branch before this.
  return `😣 ${task}没有完成，原因写在对话里～`
}

export const TIPS = [
  {
    icon: '💬',
    title: '新建任务',
    text: '点击左侧「新增任务」，或直接在这里和 AI 对话。用大白话描述你想完成的事，小栖会帮你拆解并一步步执行。',
  },
  {
    icon: '🤖',
    title: '挑选智能体',
    text: '在输入框下方的模式菜单里，可以创建不同专长的智能体——写文案、写代码、做调研。让合适的助手来做合适的事。',
  },
  {
    icon: '🧩',
    title: '开启技能',
    text: '在「技能」中导入并开启各种工作指南，比如文档处理、数据分析，AI 的本领会随时间越来越多。',
  },
  {
    icon: '📁',
    title: '连接工作空间',
    text: '打开「工作空间」并选择你的本地项目，AI 就能直接读取、修改你的文件，自动帮你完成编码任务。',
  },
  {
    icon: '⚙️',
    title: '设置自动化',
    text: '在「自动化」里把重复性的工作设成定时执行，只要窗口开着，你不在时小栖也能持续干活。',
  },
  {
    icon: '⚡',
    title: '快捷键提效',
    text: `在编辑器里按 ${keys('CmdOrCtrl+P')} 快速打开文件、${keys('CmdOrCtrl+Shift+P')} 唤起命令面板。熟练使用快捷键，能让你事半功倍。`,
  },
  {
    icon: '📊',
    title: '看看用量',
    text: '每个任务用了多少 Token，都记在左下角菜单的「使用详情」里。',
  },
] as const
