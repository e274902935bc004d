import { useState } from 'react'
import { isServiceInProgram } from '../../services/models/aiConfig'
import { sendFeedback } from '../../services/sendFeedback'
import { Button } from '../controls/buttons/Button'
import { copyToClipboard } from '../controls/buttons/copyToClipboard'
import { FormRow, TextArea, TextField } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { useAction } from '../controls/buttons/useAction'

/** A form for feedback to the developers. */
export function FeedbackForm() {
  const [text, setText] = useState('')
  const [contact, setContact] = useState('')
  const { isBusy, notice, run, say } = useAction()

  /** The service inside the program doesn't forward feedback, so the user has to copy it. */
  const isLocalService = isServiceInProgram()
  const copy = async () => {
    const about = `Quorvel ${window.hostApi?.versions.app ?? ''} · ${window.hostApi?.platform ?? ''}`
    if (!(await copyToClipboard(`${text.trim()}\n\n${about}`))) throw new Error('没有复制成功')
    return '已复制，可以发给为你安装 Quorvel 的人'
  }
  const send = async () => {
    const result = await sendFeedback(text.trim(), contact.trim())
    if (!result.success) throw new Error(`没有提交成功：${result.error}`)
    setText('')
    setContact('')
    return '✅ 已提交，感谢你的反馈！'
  }
  return (
    <>
      <FormRow
        isStacked
        label="意见或建议"
        hint={isLocalService ? '本机服务不会把反馈转给任何人，写好后请复制' : '描述越具体，越容易定位问题'}
      >
        <TextArea
          rows={5}
          maxLength={4000}
          placeholder="例如：在「自动化」里新建任务后，点运行没有反应…（可附上操作步骤）"
          value={text}
          onChange={(text) => {
            setText(text)
            say({ text: '' })
          }}
        />
      </FormRow>
      {!isLocalService && (
        <FormRow isStacked label="联系方式" hint="可选，便于我们回复你">
          <TextField placeholder="邮箱或微信" value={contact} onChange={setContact} />
        </FormRow>
      )}
      <div className="form-footer">
        <Notice {...notice} />
        <Button
          kind="primary"
          disabled={isBusy || !text.trim()}
          onClick={() =>
            void (isLocalService ? run(copy, '没有复制成功') : run(send, '提交失败，请稍后重试'))
          }
        >
          {isLocalService ? '复制反馈' : '提交反馈'}
        </Button>
      </div>
    </>
  )
}
