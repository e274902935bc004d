import Button from 'antd/es/button'
import Input from 'antd/es/input'
import { useState } from 'react'
import { checkForUpdates } from '../../services/checkForUpdates'
import { sendFeedback } from '../../services/feedback'
import { Icon } from '../../theme/Icon'
import { Notice, SettingCard } from '../controls/SettingRow'
import { useAction } from '../controls/useAction'

export function HelpTab() {
  return (
    <>
      <Feedback />
      <About />
    </>
  )
}

function Feedback() {
  const [text, setText] = useState('')
  const [contact, setContact] = useState('')
  const { isBusy, notice, run, say } = useAction()

  const send = async () => {
    const answer = await sendFeedback(text.trim(), contact.trim())
    if (!answer.success) throw new Error(`没有提交成功：${answer.error}`)
    setText('')
    setContact('')
    return '✅ 已提交，感谢你的反馈！'
  }
  return (
    <SettingCard title="反馈">
      <div className="setting-field">
        <label htmlFor="feedback-text">意见或建议</label>
        <small>描述越具体，越容易定位问题</small>
        <Input.TextArea
          id="feedback-text"
          rows={5}
          maxLength={4000}
          placeholder="例如：在「自动化」里新建任务后，点运行没有反应…（可附上操作步骤）"
          value={text}
          onChange={(event) => {
            setText(event.target.value)
            say({ text: '' })
          }}
        />
      </div>
      <div className="setting-field">
        <label htmlFor="feedback-contact">联系方式</label>
        <small>可选，便于我们回复你</small>
        <Input
          id="feedback-contact"
          placeholder="邮箱或微信"
          value={contact}
          onChange={(event) => setContact(event.target.value)}
        />
      </div>
      <div className="setting-footer">
        <Notice {...notice} />
        <Button
          type="primary"
          disabled={isBusy || !text.trim()}
          onClick={() => void run(send, '提交失败，请稍后重试')}
        >
          提交反馈
        </Button>
      </div>
    </SettingCard>
  )
}

function About() {
  const { isBusy, notice, run } = useAction()
  const versions = window.hostApi?.versions
  const rows = [
    ['版本', versions ? `v${versions.app}` : 'N/A'],
    ['构建号', '2026.0518.1125'],
    ['浏览器内核', versions?.desktopShell || 'N/A'],
    ['Node.js', versions?.runtime || 'N/A'],
    ['平台', window.hostApi?.platform ?? 'Web'],
  ]
  return (
    <SettingCard title="关于">
      <dl className="setting-about">
        {rows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <div className="setting-footer">
        <Notice {...(isBusy ? { text: '正在检测更新…' } : notice)} />
        <Button
          disabled={isBusy}
          icon={<Icon name="RefreshCw" size={14} />}
          onClick={() => void run(checkForUpdates, '暂时无法检查更新')}
        >
          检测更新
        </Button>
      </div>
    </SettingCard>
  )
}
