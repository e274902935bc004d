/*
 * Brings together the links to the help pages, the feedback form and the program's versions with
 * the check for updates. The help pages are opened by the parent through `onOpenHelp`, while the
 * update check is run and reported within its own card.
 */
import { checkForUpdates } from '../../services/checkForUpdates'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { FeedbackForm } from '../About/FeedbackForm'
import { ListRow } from '../controls/lists/ListRow'
import { Notice } from '../controls/Notice'
import { ProgramVersions } from '../About/ProgramVersions'
import { useAction } from '../controls/buttons/useAction'

interface HelpTabProps {
  onOpenHelp: (section: 'docs' | 'changelog') => void
}

export function HelpTab({ onOpenHelp }: HelpTabProps) {
  return (
    <>
      <Card title="帮助文档">
        <ListRow
          icon="BookOpen"
          label="使用指南"
          detail="从零上手的核心流程"
          onOpen={() => onOpenHelp('docs')}
        />
        <ListRow
          icon="ClipboardList"
          label="更新日志"
          detail="每个版本改了什么"
          onOpen={() => onOpenHelp('changelog')}
        />
      </Card>
      <Card title="反馈">
        <FeedbackForm />
      </Card>
      <About />
    </>
  )
}

/**
 * Keeps the state of the check to itself, so the help links and the feedback form aren't drawn
 * again when it changes.
 */
function About() {
  const { isBusy, notice, run } = useAction()
  // While a check is running, the progress text takes the place of the previous result, and the
  // disabled button prevents a second check.
  return (
    <Card title="关于">
      <ProgramVersions />
      <div className="form-footer">
        <Notice {...(isBusy ? { text: '正在检测更新…' } : notice)} />
        <Button
          disabled={isBusy}
          icon="RefreshCw"
          onClick={() => void run(checkForUpdates, '暂时无法检查更新')}
        >
          检测更新
        </Button>
      </div>
    </Card>
  )
}
