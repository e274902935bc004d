import { expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { parseEvalSignal } from '../../answers/evalSignal'
import type { Work } from '../closing/Work'
import { judgeNo } from './judgeNo'

const written = (path: string): ToolExecutionRecord => ({
  name: 'file-write',
  args: { path },
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
  changedFiles: [`/w/${path}`],
})

interface Case {
  text: string
  /** Files written, in their order. */
  writes?: string[]
  targets?: string[]
  times?: number
  isDeployReady?: boolean
}

function judge({ text, writes = ['src/App.vue'], targets, times = 1, isDeployReady = false }: Case) {
  const records = writes.map(written)
  const work: Work = {
    goal: '做一个网页',
    mayEndInWords: false,
    workspacePath: '/w',
    plan: [{ description: '一步', status: 'running', targetFiles: targets }],
    records,
    deeds: records,
    isDeclined: false,
    hasFailedLast: false,
    hasWritten: false,
    hasTold: true,
    titleOf: ({ name }) => name,
  }
  return judgeNo({ text, signal: parseEvalSignal(text), times, isDeployReady }, work)
}
const no = (reason: string) => `【评估】NO\n【理由】${reason}`

it.each<[string, Case, string]>([
  ['a file that was never written', { text: `已创建 utils.js。${no('样式还差')}` }, '幻觉校验拦截'],
  ['a planned file that is missing', { text: no('样式还差'), targets: ['src/a.css'] }, '只说不做'],
  ['no way to start the app', { text: no('无法启动应用，尚未验证真实对话') }, '过度验证'],
  ['no way to start it, for a reason', { text: no('无法启动应用，报错 Cannot find module') }, '无法运行命令'],
  ['a file feared broken', { text: no('App.vue 残缺'), isDeployReady: true }, 'deploy-ready（所有门禁通过）'],
  ['a file feared broken, before any build', { text: no('App.vue 残缺') }, '第 1 次被打回'],
  ['a command that fails', { text: no('npm 命令失败'), times: 3 }, '第 3 次 NO'],
  [
    'one file written again and again',
    { text: no('标题不对'), writes: ['a.vue', 'b.ts', 'a.vue'] },
    '「a.vue」反复重写 2 次',
  ],
  [
    'scripts that only check',
    { text: no('标题不对'), writes: ['verify.js'], times: 2 },
    '反复创建验证类脚本',
  ],
  ['the same again', { text: no('标题不对'), times: 2 }, '停止重复之前无效的行动'],
  [
    'a list of what is left',
    { text: '还没完\n[{"step": 2, "task": "样式", "why": "缺颜色"}]' },
    '2. 样式（还差：缺颜色）',
  ],
])('a NO because of %s gets its own answer', (_case, evaluation, words) => {
  expect(judge(evaluation).order).toContain(words)
})
