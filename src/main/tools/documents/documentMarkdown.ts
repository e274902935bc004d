/** Matches a URL, which stays as it is, or a character that Markdown would take for formatting. */
const urlOrMark = /(?:https?:\/\/|www\.)[!-;=-~]+|\\(?!\|)|~(?=~)|[*_`$]|<(?!br>)|&(?=#?\w+;)/g

/**
 * Prepares the text of an office or PDF file for display. Headings, lists and tables are Markdown already, but the
 * words in them aren't: "*餐饮服务*餐费" on an invoice must keep its asterisks, and a line break must stay one.
 */
export function documentMarkdown(text: string): string {
  return text
    .replace(urlOrMark, (found) => (found.length > 1 ? found : `\\${found}`))
    .replace(/(?<=[^\n|])\n(?=[^\n|])/g, '  \n')
}
