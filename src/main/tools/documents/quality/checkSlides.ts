/*
 * Grades a presentation by searching its XML as text, and adds what it notices to `findings`. The
 * slides are put in order first, since the title check reads the first and the closing check the
 * last. Only a file without slides is critical and ends the checks; the other problems are
 * reported side by side.
 */
import JSZip from 'jszip'
import { getDocTypeStandard } from '../word/docSubTypes'
import { isNamed } from './checkWordFile'
import type { Findings } from './findings'

/** One inch in English Metric Units, the unit of lengths in office files. */
const inch = 914_400
const minWidescreenWidth = 10_000_000
const closingWords = /感谢|谢谢|致谢|thank|问答|q.?a/i

/** Checks a presentation's number of slides, fonts, size, title and last slide. */
export async function checkSlides(
  bytes: Uint8Array,
  subType: string | undefined,
  findings: Findings,
): Promise<void> {
  const archive = await JSZip.loadAsync(bytes)
  const slides = await Promise.all(
    archive.file(/^ppt\/slides\/slide\d+\.xml$/).map(async (file) => ({
      number: Number(/\d+/.exec(file.name)![0]),
      xml: await file.async('text'),
    })),
  )
  if (slides.length === 0) return findings.add('critical', '演示文稿中没有任何幻灯片')
  // Sorting by number puts slide10 after slide2, which an order by name would not.
  const texts = slides.toSorted((a, b) => a.number - b.number).map(({ xml }) => xml)
  const { label, pptxChecks: { minSlides = 2, requireThankYouSlide = false } = {} } =
    getDocTypeStandard(subType)
  if (texts.length < minSlides)
    findings.add('major', `仅有 ${texts.length} 张幻灯片，${label}建议至少 ${minSlides} 张`)

  checkFonts(texts, findings)
  checkSize((await archive.file('ppt/presentation.xml')?.async('text')) ?? '', findings)
  if (!/\bsz="3[6-9]\d\d"|\balgn="ctr"/.test(texts[0]!))
    findings.add('minor', '第一张幻灯片可能不是标题页布局（缺少大字号标题或居中对齐），建议设为 title 类型')
  if (requireThankYouSlide && texts.length >= 2 && !closingWords.test(shownText(texts.at(-1)!)))
    findings.add('minor', `最后一张幻灯片未检测到致谢/感谢/问答内容，${label}建议包含`)
}

function checkFonts(slides: string[], findings: Findings): void {
  const used = slides.flatMap((xml) =>
    Array.from(xml.matchAll(/<a:(?:latin|ea|cs)\s[^>]*typeface="([^"]*)"/g), ([, font]) => font!),
  )
  const usual = ['Microsoft YaHei', '微软雅黑', 'YaHei']
  // One usual font anywhere is enough, and slides that name no font pass as well.
  if (used.length === 0 || used.some((font) => isNamed(font, usual))) return
  const names = [...new Set(used)].join(', ')
  findings.add('minor', `演示文稿中使用非标准字体: [${names}]，建议使用 Microsoft YaHei`)
}

function checkSize(presentation: string, findings: Findings): void {
  const [size = ''] = /<p:sldSz\s[^>]*>/.exec(presentation) ?? []
  const [width, height] = ['cx', 'cy'].map((name) =>
    Number(new RegExp(`\\s${name}="(\\d+)"`).exec(size)?.[1]),
  )
  // A missing size gives NaN and is skipped. A width of 9144000 with a height of 6858000 is
  // reported as 10.0" x 7.5", while a width of 12192000 passes.
  if (!width || !height || width > minWidescreenWidth) return
  const [wide, high] = [width, height].map((length) => `${(length / inch).toFixed(1)}"`)
  findings.add('minor', `幻灯片尺寸为 ${wide} x ${high}，非宽屏布局（预期 13.33" x 7.5" WIDE）`)
}

/**
 * Texts are joined without a gap, so a word split over several runs is still found. The ampersand
 * must be decoded, because `closingWords` allows just one character between the letters of "Q&A".
 */
const shownText = (xml: string): string =>
  Array.from(xml.matchAll(/<a:t>([^<]*)/g), ([, text]) => text)
    .join('')
    .replaceAll('&amp;', '&')
