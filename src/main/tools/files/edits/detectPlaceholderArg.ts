const placeholders: [RegExp, string][] = [
  [/^[.．。…·]{1,8}$/, '仅由点号/省略号构成（如 "..."）'],
  [
    /^(\.{3,}|…|–|—|\(略\)|（略）|略|省略|此处省略|内容略|同上|待补充|待完善|待填|待实现|todo|tbd|placeholder)$/i,
    '占位词',
  ],
  [/^(null|undefined|none|n\/a)$/i, '空值字面量'],
]

/** Says why a tool argument is no real value but only holds its place; null when it is one. */
export function detectPlaceholderArg(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const text = value.trim()
  if (!text) return '为空'
  if (text.length > 80) return null
  const label = placeholders.find(([pattern]) => pattern.test(text))?.[1]
  return label ? `${label}：${JSON.stringify(text)}` : null
}
