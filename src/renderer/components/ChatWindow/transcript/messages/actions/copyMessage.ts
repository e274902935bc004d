import { copyToClipboard } from '../../../../controls/buttons/copyToClipboard'
import { showToast } from '../../../../controls/overlays/Toast'

/** Copies a text, and tells the user whether that has worked. */
export async function copyMessage(text: string, done = '已复制到剪贴板'): Promise<void> {
  showToast((await copyToClipboard(text)) ? done : '没有复制成功')
}
