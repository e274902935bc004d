/*
 * Leads the user through a fixed list of steps, one at a time. The index of the step is the only
 * state: the buttons move it by one, and on the last step the main button calls onClose instead.
 */
import { useState } from 'react'
import { Icon } from '../../theme/Icon'
import type { IconName } from '../../theme/icons'
import { Button } from '../controls/buttons/Button'

interface Step {
  title: string
  icon: IconName
  description: string
}

/**
 * Shown in this order. The titles are also the React keys of the dots, so no two may be equal.
 */
const ONBOARDING_STEPS: Step[] = [
  {
    title: '欢迎使用 Quorvel',
    icon: 'Sloth',
    description: '在这里和 AI 对话，也可以把一件事交给智能体：它在你选择的文件夹里动手，一步步做给你看。',
  },
  {
    title: '连接模型',
    icon: 'Plug',
    description: '点输入框下方的「连接模型」，选择服务并粘贴 API Key。本机运行的 Ollama 会自动出现。',
  },
  {
    title: '对话窗口',
    icon: 'MessageSquare',
    description: '点左侧的「新增任务」开始。回答边生成边显示，表格、代码和公式都会排好版。',
  },
  {
    title: '任务与工作空间',
    icon: 'Folder',
    description:
      '修改都能撤销；删除你的文件、永久丢失内容或向外发送之前，会先问你。左侧按文件夹列出做过的任务。代码可以在「编辑器」里看和改。',
  },
  {
    title: '技能、自动化和插件',
    icon: 'Puzzle',
    description: '「技能」教它按你的方式做事，「自动化」让任务按时运行，「插件」给它新的工具。',
  },
  {
    title: '开始使用',
    icon: 'Target',
    description: '准备好了，说出第一个目标吧！随时可以按 Escape 关闭引导，从「帮助」菜单再打开。',
  },
]

export function Onboarding({ onClose }: { onClose(): void }) {
  // HelpModal only hides this component when another section is chosen, so the step is kept.
  const [at, setAt] = useState(0)
  // The assertion holds because the index can't leave the list: at 0 there is no back button, and
  // at 5, the last of six steps, the main button closes.
  const { title, icon, description } = ONBOARDING_STEPS[at]!
  const isLast = at === ONBOARDING_STEPS.length - 1
  return (
    <div className="onboarding">
      <Icon name={icon} size={32} />
      <h3>{title}</h3>
      <p>{description}</p>
      <div
        className="onboarding-dots"
        role="img"
        aria-label={`第 ${at + 1} 步，共 ${ONBOARDING_STEPS.length} 步`}
      >
        {ONBOARDING_STEPS.map((step, index) => (
          <i key={step.title} data-current={index === at || undefined} />
        ))}
      </div>
      <footer>
        {at > 0 && <Button onClick={() => setAt(at - 1)}>上一步</Button>}
        <Button kind="primary" onClick={isLast ? onClose : () => setAt(at + 1)}>
          {isLast ? '开始使用' : '下一步'}
        </Button>
      </footer>
    </div>
  )
}
