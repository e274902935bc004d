/*
 * Turns the model's description of slides into a saved .pptx file with a Markdown copy. `execute`
 * reads the pictures first, because the deck is prepared with their data and sizes, then packs the
 * deck and saves both files in one call. `effects` and `reachOf` work from the same list of
 * pictures to download, so what they report about network use agrees.
 */
import { basename } from 'node:path'
import { isRecord } from '../../../../shared/record'
import type { ResolveOutputDir } from '../../../workspace/folders/outputFolder'
import { NO_EFFECTS } from '../../registry/BaseTool'
import type { ToolContext, ToolDisplay } from '../../registry/types'
import { DocumentTool, type FileNameArgs } from '../DocumentTool'
import { sizeOfPictureUri } from '../pictures/imageSize'
import type { Painters } from '../pictures/painters'
import { pictureReader, picturesToDownload, readPictures } from '../pictures/readPictures'
import { reachOfVisits } from '../../registry/sendings'
import { resultMessage } from '../resultMessage'
import { packOfficeFile } from '../packOfficeFile'
import { author, list, fileNameFields, record, text, texts } from '../schema'
import { prepareDeck, slideTypes, themeNames, type DeckContent } from './prepareDeck'
import { deckMarkdown } from './deckMarkdown'
import type { SlidePicture } from './toPages'

type PptxArgs = DeckContent & FileNameArgs

const slideSchema = record({
  title: text(),
  subtitle: text('仅 title 类型'),
  content: texts('要点'),
  paragraphs: texts(),
  table: record({ headers: texts(), rows: list(texts()) }),
  image: text('图片的路径或网址，放在 content 类型的要点旁边，没有文字时占满一页'),
  type: { type: 'string', enum: [...slideTypes], description: '默认自动推断' },
  notes: text('演讲者备注'),
})

export class PptxGenerateTool extends DocumentTool {
  readonly name = 'pptx-generate'
  readonly description = '新建 PowerPoint 演示文稿。'
  override readonly display: ToolDisplay = { icon: 'Presentation', label: '生成演示文稿' }
  readonly inputSchema = record(
    {
      title: text(),
      author,
      ...fileNameFields,
      theme: { type: 'string', enum: [...themeNames], description: '默认 light' },
      slides: list(slideSchema),
    },
    ['title', 'slides'],
  )

  constructor(
    resolveOutputDir: ResolveOutputDir,
    private readonly painters: Painters = {},
  ) {
    super(resolveOutputDir)
  }

  /**
   * The arguments may be partial or absent here, so this must not rely on valid slides. One
   * picture to download is enough to set `usesNetwork`.
   */
  override effects({ slides }: Partial<PptxArgs> = {}) {
    return { ...NO_EFFECTS, usesNetwork: webPictures(slides).length > 0 }
  }

  override reachOf({ slides }: Partial<PptxArgs>, context: ToolContext) {
    return reachOfVisits(webPictures(slides), context)
  }

  /**
   * `given` keeps the title, author, theme and slides. The two file name fields are only needed
   * for saving.
   */
  override async execute({ filename, replace, ...given }: PptxArgs, context: ToolContext = {}) {
    const { pictures, missing } = await readPictures(
      picturesIn(given.slides),
      pictureReader(context, this.painters),
    )
    // A picture that couldn't be read has no entry in the map, so its slide is treated as having
    // none. `specs` are the cleaned slides as given, while `deck.pages` may hold more entries,
    // because a full slide is continued.
    const { deck, specs, unusedFields } = prepareDeck(given, sizedPictures(pictures))
    const { title, author, pages } = deck

    context.onProgress?.(`开始生成 PowerPoint: ${title} (${pages.length} 张幻灯片)`)
    const bytes = await packOfficeFile({ kind: 'slides', document: deck }, context)
    context.onProgress?.('保存 Markdown 版本...')
    // Written from `specs` and not from the pages, so a continued slide appears only once in the
    // copy.
    const content = deckMarkdown({ title, author, slides: specs })
    // The copy is named `.pptx.md`, because `.md` is the copy of a Word file of the same name.
    const files = { '.pptx': bytes, '.pptx.md': Buffer.from(content) }
    const naming = { filename, replace, title, fallback: '演示文稿' }
    const { notes, lines, ...place } = await this.save({ ...naming, files }, context)
    // The copy's path is this path plus `.md`, which matches the `.pptx.md` key above: `a.pptx`
    // and `a.pptx.md`.
    const { path } = place

    // Unreadable pictures and fields that the layouts left out don't fail the call. They are
    // reported to the model, with advice on regenerating only if fields were left out.
    const message = resultMessage(
      [`✅ PowerPoint 演示文稿已生成: ${path}`, ...lines, `共 ${pages.length} 张幻灯片`],
      [...missing, ...unusedFields, ...notes],
      unusedFields.length > 0
        ? '如需显示，请用该布局支持的字段，或放到单独的幻灯片中，带 replace: true 重新生成。'
        : '',
    )
    return {
      success: true,
      message,
      ...place,
      mdPath: `${path}.md`,
      filename: basename(path),
      size: bytes.length,
      slideCount: pages.length,
      content,
    }
  }
}

const webPictures = (slides: unknown) => picturesToDownload(picturesIn(slides))

/** Returns the sources of all pictures. The slides may still be invalid. */
function picturesIn(slides: unknown): string[] {
  // Anything but an array counts as no slides, and entries that aren't records are skipped,
  // because `effects` and `reachOf` can receive unchecked input.
  const specs = Array.isArray(slides) ? slides.filter(isRecord) : []
  return specs.flatMap(({ image }) => (typeof image === 'string' && image ? [image] : []))
}

/**
 * Keeps the source as the key, because `prepareDeck` looks a picture up by the slide's `image`.
 */
function sizedPictures(pictures: Map<string, string>): Map<string, SlidePicture> {
  return new Map(Array.from(pictures, ([source, data]) => [source, { data, ...sizeOfPictureUri(data) }]))
}
