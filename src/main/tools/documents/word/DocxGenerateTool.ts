/*
 * Turns a title and a list of sections into a Word file with a Markdown copy beside it. The
 * sections are prepared once, and the result feeds both files and the HTML in the return value, so
 * they agree. Before that, the same arguments tell whether web pictures must be downloaded and
 * from where. What couldn't be written is reported in the message instead of failing the call.
 */
import { basename } from 'node:path'
import { NO_EFFECTS } from '../../registry/BaseTool'
import type { ToolContext, ToolDisplay } from '../../registry/types'
import type { ResolveOutputDir } from '../../../workspace/folders/outputFolder'
import { DocumentTool, type FileNameArgs } from '../DocumentTool'
import type { Painters } from '../pictures/painters'
import { pictureReader, picturesToDownload } from '../pictures/readPictures'
import { reachOfVisits } from '../../registry/sendings'
import { resultMessage } from '../resultMessage'
import { packOfficeFile } from '../packOfficeFile'
import { summarizeIssues } from '../quality/findings'
import { validateMarkdown } from '../quality/validateMarkdown'
import { author, flag, list, fileNameFields, number, record, text, texts } from '../schema'
import { DOC_TYPE_STANDARDS } from './docSubTypes'
import { toMarkdown } from './markdown/toMarkdown'
import { generateHtml } from './generateHtml'
import { findUnusedFields, sectionTypes } from './section'
import { picturesToRead, prepareWordDocument, type WordContent } from './prepareWordDocument'

type DocxArgs = WordContent & FileNameArgs

/**
 * One flat record serves all section types, and only `type` is required. A field that its type
 * doesn't use is therefore reported after generation, by `findUnusedFields`.
 */
const sectionSchema = record(
  {
    type: { type: 'string', enum: [...sectionTypes] },
    text: text('table 以外的类型使用'),
    level: number('标题级别，1 到 6'),
    items: texts('列表项'),
    headers: texts('表头'),
    rows: list(texts()),
    language: text('代码语言；mermaid 会画成图表'),
    bold: flag(),
    italic: flag(),
    url: text('链接的网址，或图片的路径或网址'),
  },
  ['type'],
)

export class DocxGenerateTool extends DocumentTool {
  readonly name = 'docx-generate'
  readonly description = '新建 Word 文档。'
  override readonly display: ToolDisplay = { icon: 'FileText', label: '生成 Word 文档' }
  /**
   * The units differ between fields: a `bodySize` of 24 half-points is 12 points, a `lineSpacing`
   * of 360 is 1.5 times 240, and a `firstLineIndent` of 440 twips is 22 points.
   */
  readonly inputSchema = record(
    {
      title: text(),
      author,
      ...fileNameFields,
      docSubType: {
        type: 'string',
        enum: Object.keys(DOC_TYPE_STANDARDS),
        description: '决定字体、字号、行距和目录深度，默认 general',
      },
      sections: list(sectionSchema),
      formatOverrides: {
        ...record({
          bodyFont: text('如 SimSun'),
          bodySize: number('半磅：小四 24，四号 28'),
          headingFont: text(),
          lineSpacing: number('1.5 倍是 360'),
          firstLineIndent: number('twips，默认 440'),
        }),
        description: '用户指定的格式，代替 docSubType 的',
      },
    },
    ['title', 'sections'],
  )

  /**
   * Without painters, `drawDiagram` is undefined when `execute` passes it on.
   */
  constructor(
    resolveOutputDir: ResolveOutputDir,
    private readonly painters: Painters = {},
  ) {
    super(resolveOutputDir)
  }

  /**
   * Arguments may be missing or incomplete here. Without sections the list of pictures is empty,
   * so no network use is declared.
   */
  override effects({ sections }: Partial<DocxArgs> = {}) {
    return { ...NO_EFFECTS, usesNetwork: webPictures(sections).length > 0 }
  }

  /**
   * Uses the same list as `effects`, so that both always speak of the same pictures.
   */
  override reachOf({ sections }: Partial<DocxArgs>, context: ToolContext) {
    return reachOfVisits(webPictures(sections), context)
  }

  override async execute(args: DocxArgs, context: ToolContext = {}) {
    // The naming fields are only for saving; `given` is the content that gets prepared.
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
    // `notes` is renamed because the preparation already returned notes; the message shows both.
    // The final path is only known from here on.
    const { notes: saved, lines, ...place } = await this.save({ ...naming, files }, context)
    const { path } = place
    // Both files share a base name: "a.docx" gives "a.md".
    const mdPath = path.replace(/docx$/, 'md')

    const isChinese = !document.format.isEnglish // the standards only contain Chinese chapter names
    // Checks the sections as the caller passed them, not the prepared ones, because the caller has
    // to correct the former.
    const unusedFields = findUnusedFields(args.sections).map((place) => `未写入文档：${place}`)
    const message = resultMessage(
      [
        `✅ Word 文档已生成: ${path}`,
        ...lines,
        `Markdown 文件已保存: ${mdPath}`,
        `文档包含 ${sections.length} 个段落/章节`,
        ...(isChinese ? summarizeIssues(validateMarkdown(content, given.docSubType)) : []),
      ],
      [...notes, ...unusedFields, ...saved],
      unusedFields.length > 0 ? '如需写入，请改用该类型支持的字段，带 replace: true 重新生成。' : '',
    )
    // The members after `...place` win over members of the same name in it. `filename` is thus
    // taken from the saved path, not from the argument, and `size` counts the Word file alone.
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

const webPictures = (sections: DocxArgs['sections'] = []) => picturesToDownload(picturesToRead(sections))
