/** What the program adds to a document, in the document's language. */
export interface Words {
  contents: string
  /** Before the author's name. */
  author: string
  figure: (caption: string) => string
  image: string
  mermaid: string
  missingImage: string
  svgImage: string
  brokenImage: string
}

const chinese: Words = {
  contents: '目录',
  author: '作者',
  // Keeps a caption that already carries a figure label: "图 3" stays, while "流程" becomes "图：流程".
  // "图书馆" also gets the prefix, because 书 is no number, capital letter or colon.
  figure: (caption) => (/^图\s*[\d一二三四五六七八九十A-Z：:]/.test(caption) ? caption : `图：${caption}`),
  image: '图片',
  mermaid: 'Mermaid 图表（请查看 Markdown 版本查看渲染后的流程图）',
  missingImage: '（图片内容详见导出的 HTML/Markdown 版本）',
  svgImage: '（SVG 图片无法嵌入 DOCX，请查看 HTML/Markdown 版本）',
  brokenImage: '（图片嵌入失败，请查看 HTML/Markdown 版本）',
}

const english: Words = {
  contents: 'Contents',
  author: 'Author',
  // "Fig. 2" and "figure 2" stay as they are and "Sales" becomes "Figure: Sales". "Fig tree" is
  // prefixed too, since neither "ure" nor a dot follows "fig".
  figure: (caption) => (/^fig(?:ure|\.)/i.test(caption) ? caption : `Figure: ${caption}`),
  image: 'Image',
  mermaid: 'Mermaid diagram (drawn in the Markdown version)',
  missingImage: '(See the HTML or Markdown version for this image)',
  svgImage: '(SVG images can’t be embedded here; see the HTML or Markdown version)',
  brokenImage: '(This image could not be embedded; see the HTML or Markdown version)',
}

export const wordsOf = (isEnglish: boolean): Words => (isEnglish ? english : chinese)
