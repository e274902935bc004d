import { basename } from 'node:path'
import { NO_EFFECTS } from '../../registry/BaseTool'
import type { ToolContext, ToolDisplay } from '../../registry/types'
import type { ResolveOutputDir } from '../../../workspace/folders/outputFolder'
import { DocumentTool, type Naming } from '../DocumentTool'
import type { Painters } from '../pictures/painters'
import { downloadConsent, isWebAddress, pictureReader } from '../pictures/readPictures'
import { resultMessage } from '../leftOut'
import { packOfficeFile } from '../packOfficeFile'
import { verdictOn } from '../quality/findings'
import { validateMarkdown } from '../quality/validateMarkdown'
import { author, flag, list, named, number, record, text, texts } from '../schema'
import { DOC_TYPE_STANDARDS } from './docSubTypes'
import { toMarkdown } from './markdown/toMarkdown'
import { generateHtml } from './generateHtml'
import { findLeftOut, sectionTypes } from './section'
import { prepareWordDocument, type WordContent } from './prepareWordDocument'

type DocxArgs = WordContent & Naming

const sectionSchema = record(
  {
    type: { type: 'string', enum: [...sectionTypes], description: '段落类型' },
    text: text('段落文本（heading / paragraph / list-item / code-block / image / quote 使用）'),
    level: number('标题级别 1-6（heading 使用）'),
    items: texts('列表项（list-item 使用）'),
    headers: texts('表格表头（table 使用）'),
    rows: list(texts(), '表格数据行（table 使用）'),
    language: text('代码语言（code-block 使用）；mermaid 会画成图表'),
    bold: flag('是否加粗'),
    italic: flag('是否斜体'),
    url: text('超链接 URL（可选）'),
  },
  ['type'],
)

const subTypes = Object.entries(DOC_TYPE_STANDARDS).map(([key, { label }]) => `${key} ${label}`)

export class DocxGenerateTool extends DocumentTool {
  readonly name = 'docx-generate'
  readonly description = '根据结构化文本生成 Word 文档 (.docx)，支持标题、段落、列表、表格、代码块、引用'
  override readonly display: ToolDisplay = { icon: 'FileText', label: '生成 Word 文档' }
  readonly inputSchema = record(
    {
      title: text('文档标题'),
      author,
      ...named,
      docSubType: {
        type: 'string',
        enum: Object.keys(DOC_TYPE_STANDARDS),
        description: `文档子类型（可选，决定字体、字号、行距和目录深度，默认 general）：${subTypes.join('、')}`,
      },
      sections: list(sectionSchema, '文档内容段落（按顺序排列）'),
      formatOverrides: {
        ...record({
          bodyFont: text('正文字体名，如 SimSun（宋体）、Microsoft YaHei（微软雅黑）'),
          bodySize: number('正文大小 half-pt，小四=24、五号=22、四号=28'),
          headingFont: text('标题字体名，如 Microsoft YaHei、SimHei（黑体）'),
          lineSpacing: number('行距 twips，480=2.0x、360=1.5x'),
          firstLineIndent: number('首行缩进 twips，默认 440'),
        }),
        description: '用户自定义格式覆盖（可选，优先级高于 docSubType 默认值）',
      },
    },
    ['title', 'sections'],
  )

  constructor(
    resolveOutputDir: ResolveOutputDir,
    private readonly painters: Painters = {},
  ) {
    super(resolveOutputDir)
  }

  override effects({ sections }: Partial<DocxArgs> = {}) {
    return { ...NO_EFFECTS, usesNetwork: webPictures(sections).length > 0 }
  }

  override consentFor({ sections }: Partial<DocxArgs>) {
    return downloadConsent(webPictures(sections))
  }

  override async execute(args: DocxArgs, context: ToolContext = {}) {
    const { filename, replace, ...given } = args
    const { drawDiagram } = this.painters
    const sources = { readPicture: pictureReader(context, this.painters), drawDiagram }
    const { sections, document, notes } = await prepareWordDocument(given, sources)
    const { title } = given
    context.onProgress?.(`开始生成 Word 文档: ${title}`)
    const bytes = await packOfficeFile({ kind: 'word', document }, context)
    context.onProgress?.('保存 Markdown 版本...')
    const content = toMarkdown(sections)
    const files = { '.docx': bytes, '.md': Buffer.from(content) }
    const naming = { filename, replace, title, fallback: 'Word文档' }
    const { notes: saved, lines, ...place } = await this.save({ ...naming, files }, context)
    const { path } = place
    const mdPath = path.replace(/docx$/, 'md')

    const isChinese = !document.format.isEnglish // others name their chapters differently
    const leftOut = findLeftOut(args.sections).map((place) => `未写入文档：${place}`)
    const message = resultMessage(
      [
        `✅ Word 文档已生成: ${path}`,
        ...lines,
        `Markdown 文件已保存: ${mdPath}`,
        `文档包含 ${sections.length} 个段落/章节`,
        ...(isChinese ? verdictOn(validateMarkdown(content, given.docSubType)) : []),
      ],
      [...notes, ...leftOut, ...saved],
      leftOut.length > 0 ? '如需写入，请改用该类型支持的字段，带 replace: true 重新生成。' : '',
    )
    return {
      success: true,
      message,
      ...place,
      mdPath,
      filename: basename(path),
      size: bytes.length,
      content,
      htmlContent: generateHtml(document),
    }
  }
}

/** The addresses of the pictures that come from the web. */
function webPictures(sections: DocxArgs['sections'] = []): string[] {
  const written = JSON.stringify(sections).matchAll(/!\[[^\]]*\]\(<?(https?:[^\s)>]+)/gi)
  const given = sections.flatMap(({ type, url }) =>
    type === 'image' && url && isWebAddress(url) ? [url] : [],
  )
  return [...new Set([...given, ...Array.from(written, ([, address]) => address!)])]
}
