/**
 * Finds file names that stand before or after a word such as 已创建, and returns up to five without
 * duplicates.
 */
const name =
  '[\\w./\\\\-]+\\.(?:tsx|ts|jsx|json|js|md|vue|html|css|docx|pptx|xlsx|pdf|csv|txt|yaml|yml|lock)(?![\\w])'
const forms = [
  new RegExp(`(${name})\\s*(?:文件)?\\s*(?:存在|已生成|已创建|生成|创建|写入)`, 'g'),
  new RegExp(`(?:文件|(?:已?生成|已?创建|写入)了?)\\s*[:：]?\\s*[了的]?\\s*[\`"]?(${name})[\`"]?`, 'g'),
]
const mostFiles = 5

/** The files that an acceptance text wants to be there. */
export function extractFileChecks(text: string): string[] {
  // A closing mark between name and word would keep the first form from matching, so it becomes a
  // space.
  const plain = text.replace(/[`"]\s*(?=(?:文件)?\s*(?:存在|已生成|已创建|生成|创建|写入))/g, ' ')
  const names = forms.flatMap((form) => Array.from(plain.matchAll(form), ([, file = '']) => file.trim()))
  return [...new Set(names)].slice(0, mostFiles)
}
