const indent = String.raw`^[^\S\r\n]*`
const comment = String.raw`${indent}(?:\/\/|\{?\/\*+|#|<!--|--)`
const dots = String.raw`(?:\.{3,}|…+)`

/** Matches lines that models write instead of repeating existing text, such as "// ... existing code". */
const marks = [
  `${comment}\\s*${dots}`,
  `${comment}.*(?:其余|其他|剩余|余下|原有).*(?:不变|原样|同上|省略)`,
  `${comment}.*\\b(?:rest of (?:the |this )?(?:code|file|content)|existing code|(?:remains?|stays?) (?:the same|unchanged|as is))\\b`,
  `^${dots}\\s*(?:$|(?:the )?rest of\\b|existing\\b|remaining\\b|unchanged\\b|其余|其他|剩余|余下|原有)`,
  String.raw`${indent}[（(【[].{0,20}(?:不变|原样|同上|省略)[）)】\]]\s*$`,
].map((mark) => new RegExp(mark, 'im'))

/** Returns the first line of a new text that stands for omitted old text. */
export function findOmission(text: string, before: string): string | undefined {
  const mark = marks.find((mark) => mark.test(text) && !mark.test(before))
  const start = mark?.exec(text)?.index
  return start === undefined ? undefined : text.slice(start).trim().split('\n')[0]
}

/** Throws if a text replaces most of a file's content by such a line. */
export function rejectOmission(text: string, before: string): void {
  const omission = text.length < before.length / 2 ? findOmission(text, before) : undefined
  if (omission)
    throw new Error(
      `没有写入：新内容用「${omission}」代替了文件的大部分内容。请写出完整的内容，或用 replace-in-file 只改需要改的部分。`,
    )
}
