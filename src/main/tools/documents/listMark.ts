const listMark =
  /^(?:\d{1,3}(?:\.(?!\d)|[)、）])|[（(][\d一二三四五六七八九十]{1,3}[)）]|[①-⑳☐☑]|[一二三四五六七八九十]{1,3}、)\s*/

/** Takes off the number that an item brings along, such as "2." or "（一）". It stands in place of a bullet. */
export function splitListMark(item: string): { mark?: string; text: string } {
  const mark = listMark.exec(item)?.[0] ?? ''
  return { mark: mark.trim() || undefined, text: item.slice(mark.length) }
}
