import { failure } from '../../../../../shared/result'
import type { ChatAttachment } from '../../../../../shared/conversation'
import type { EditorPart } from '../../../../pageEvents'
import { showToast } from '../../../controls/overlays/Toast'
import { attachmentsOf, changeAttachments } from './attachments'
import { toAttachment } from './toAttachment'

const MB = 1024 * 1024
const MOST_BYTES = 10 * MB
/** A model reads each text whole. */
const LONGEST_TEXT = MB
/** The conversation keeps them all. */
const MOST_TOGETHER = 20 * MB

let reading = Promise.resolve()

/** Attaches picked, dropped or pasted files to what is being written, and says which it can't take. */
export function readAttachments(conversationId: string, files: File[]): Promise<void> {
  reading = reading.then(() => attachEach(conversationId, files))
  return reading
}

/** Attaches what the code editor hands over, each part of a file once, as it reads now. */
export function attachFromEditor(conversationId: string, part: EditorPart): Promise<void> {
  reading = reading.then(async () => {
    const { path, name, content } = part
    const read =
      content === undefined ? await hostApi.fsBridge.readFile(path).catch(failure) : { data: content }
    const problem =
      'error' in read
        ? `读不了：${read.error}`
        : await attach(conversationId, new File([read.data as BlobPart], name), path)
    if (problem) showToast(`没有附加：${name} ${problem}`)
  })
  return reading
}

/** Large pictures take a while: whoever sends at once means them, too. */
export const allAttached = (): Promise<void> => reading

async function attachEach(conversationId: string, files: File[]): Promise<void> {
  const refused: string[] = []
  for (const file of files) {
    const problem = await attach(conversationId, file)
    if (problem) refused.push(`${file.name} ${problem}`)
  }
  if (refused.length > 0) showToast(`没有附加：${refused.join('、')}`)
}

/** Takes the place of what had the same path. */
async function attach(conversationId: string, file: File, path?: string): Promise<string | undefined> {
  const others = (attached: ChatAttachment[]) => attached.filter((one) => !path || one.path !== path)
  const sizes = others(attachmentsOf(conversationId)).map(({ size }) => size)
  if (file.size > MOST_BYTES) return '超过 10 MB'
  if (sizes.reduce((sum, size) => sum + size, file.size) > MOST_TOGETHER) return '放不下，一次最多 20 MB'
  const attachment = await toAttachment(file).catch(() => undefined)
  if (!attachment) return '读不了（文件夹请在输入框下面选择）'
  if (attachment.type !== 'image' && attachment.content && file.size > LONGEST_TEXT)
    return '超过文本的上限 1 MB'
  const placed = path ? { ...attachment, path } : attachment
  changeAttachments(conversationId, (attached) => [...others(attached), placed])
  return undefined
}
