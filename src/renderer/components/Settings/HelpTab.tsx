import { checkForUpdates } from '../../services/checkForUpdates'
import { Button } from '../controls/Button'
import { Card } from '../controls/Card'
import { FeedbackForm } from '../controls/FeedbackForm'
import { Notice } from '../controls/Notice'
import { ProgramVersions } from '../controls/ProgramVersions'
import { useAction } from '../controls/useAction'

export function HelpTab() {
  return (
    <>
      <Card title="反馈">
        <FeedbackForm />
      </Card>
      <About />
    </>
  )
}

function About() {
  const { isBusy, notice, run } = useAction()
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
