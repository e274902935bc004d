/** Labels that the program adds to a document, in the document's language. */
export interface Labels {
  contents: string
  /** The label before the author's name. */
  author: string
  /**
   * Returns the caption unchanged if it already starts like a figure label.
   */
  figure: (caption: string) => string
  image: string
  mermaid: string
  missingImage: (caption: string) => string
}

const chinese: Labels = {
  contents: '目录',
  author: '作者',
  // "图1 流程" stays, while "流程" and "图书馆" get the prefix, as 图 alone doesn't make a label.
  figure: (caption) => (/^图\s*[\d一二三四五六七八九十A-Z：:]/.test(caption) ? caption : `图：${caption}`),
  image: '图片',
  mermaid: 'Mermaid 图表（请查看 Markdown 版本查看渲染后的流程图）',
  // Without a caption, the colon is left out too.
  missingImage: (caption) => `［缺少图片${caption && `：${caption}`}］`,
}

const english: Labels = {
  contents: 'Contents',
  author: 'Author',
  // Matches "Figure 2" and "fig. 2" in any case.
  figure: (caption) => (/^fig(?:ure|\.)/i.test(caption) ? caption : `Figure: ${caption}`),
  image: 'Image',
  mermaid: 'Mermaid diagram (drawn in the Markdown version)',
  missingImage: (caption) => `[Missing image${caption && `: ${caption}`}]`,
}

export const labelsOf = (isEnglish: boolean): Labels => (isEnglish ? english : chinese)
