import { detectPlaceholderArg } from './detectPlaceholderArg'

/** What models write in place of code that they don't repeat. */
const OMISSIONS = [
  /(?:\.{3}|…)\s*(?:existing|remaining|previous|unchanged) (?:code|content|lines)/i,
  /(?:\.{3}|…)\s*(?:the )?rest of (?:(?:the|this) )?(?:code|file|function|class|component|content)/i,
  /(?:其余|其他|剩余|余下|原有)的?(?:代码|函数|方法)[^\n]{0,6}(?:不变|原样|同上|省略)/,
  // A contract may say so of itself: only in a comment does it stand for what was left out.
  /^\s*(?:\/\/|\/\*|#|<!--|--|\.{3}|…).*(?:其余|其他|剩余|余下)的?(?:内容|部分).{0,6}(?:不变|原样|同上|省略)/m,
]

/** Refuses a whole-file content that would lose what the file holds. The tool loop reads these texts. */
export function guardContent(content: string, before: string | undefined): void {
  const placeholder = detectPlaceholderArg(content)
  if (placeholder && placeholder !== '为空')
    throw new Error(
      `🛑 参数是占位符，拒绝执行：content ${placeholder}。\n请给出完整的真实文件内容，再重新调用。`,
    )
  if (!before?.trim()) return
  if (!content.trim())
    throw new Error(
      'content 是空白骨架，禁止用它覆盖已有内容的文件。请写入完整内容；要删除文件请用 file-delete。',
    )
  const omission = OMISSIONS.find((mark) => mark.test(content) && !mark.test(before))
  if (omission)
    throw new Error(
      `content 不完整/残缺，禁止写入坏文件：其中用「${omission.exec(content)![0]}」代替了原有代码。请写入完整内容，或用 replace-in-file 只改需要改的部分。`,
    )
}
