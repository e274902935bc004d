import { failure } from '../../../../../shared/result'
import { askForText } from '../../../controls/overlays/ask'
import { showToast } from '../../../controls/overlays/Toast'

/** Returns whether Git has a name and email for commits, and asks the user for them if not. */
export async function ensureAuthor(folder: string): Promise<boolean> {
  if (await hostApi.git.hasAuthor(folder)) return true
  const name = await askForText({ title: '提交记录上署什么名字？', placeholder: '姓名' })
  const email =
    name && (await askForText({ title: '提交记录上写哪个邮箱？', placeholder: 'name@example.com' }))
  if (!email) return false
  const result = await hostApi.git.setAuthor(name, email).catch(failure)
  if (!result.success) showToast(`❌ 保存失败: ${result.error}`)
  return result.success
}
