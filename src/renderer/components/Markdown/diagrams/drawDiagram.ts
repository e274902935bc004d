import DOMPurify from 'dompurify'
import { askedOf } from '../workerCalls'

export interface DiagramQuestion {
  source: string
  isLight: boolean
}

const ask = askedOf<DiagramQuestion, string>(
  () => new Worker(new URL('./diagram.worker.ts', import.meta.url), { type: 'module' }),
)

/** The SVG of a diagram. Rejects with what is wrong in its source. */
export const drawDiagram = async (question: DiagramQuestion): Promise<string> =>
  sanitiseSvg(await ask(question))

const purify = DOMPurify()

/** A picture must not change the page around it, nor call up anything outside. */
export const sanitiseSvg = (svg: string): string =>
  purify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ['style', 'foreignObject', 'animate', 'animateMotion', 'animateTransform', 'set', 'a'],
  })

purify.addHook('uponSanitizeAttribute', (_node, attribute) => {
  const { attrName, attrValue } = attribute
  const isOutside = /href$/.test(attrName)
    ? !/^(?:#|data:image\/)/.test(attrValue)
    : /url\(\s*["']?[^#"'\s]/i.test(attrValue)
  if (isOutside) attribute.keepAttr = false
})
