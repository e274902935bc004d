import Button from 'antd/es/button'
import type { AiConfig } from '../../services/aiConfig'
import { Notice } from '../controls/Notice'
import { useAction } from '../controls/useAction'

/** Asks the model for a first word. Mounted anew for each change, since a result holds for what was tested. */
export function TestConnection({ endpoint, apiKey, model }: AiConfig) {
  const { isBusy, notice, run } = useAction()
  const test = async () => {
    const answer = await hostApi.models.testConnection({
      provider: 'openai',
      baseUrl: endpoint,
      apiKey,
      model,
    })
    if (!answer.success) throw new Error(answer.error)
    return '✅ 连接成功，模型已回答'
  }
  return (
    <>
      <Button disabled={isBusy} onClick={() => void run(test, '模型没有回答')}>
        {isBusy ? '正在测试…' : '测试连接'}
      </Button>
      <Notice {...notice} />
    </>
  )
}
