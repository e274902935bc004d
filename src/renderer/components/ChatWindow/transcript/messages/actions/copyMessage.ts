import { copyToClipboard } from '../../../../controls/buttons/copyToClipboard'
import { showToast } from '../../../../controls/overlays/Toast'

/** Says that it was copied only once it was. */
export async function copyMessage(text: string, done = '已复制到剪贴板'): Promise<void> {
  showToast((await copyToClipboard(text)) ? done : '没有复制成功')
}
