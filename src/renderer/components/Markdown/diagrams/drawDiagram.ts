import DOMPurify from 'dompurify'
import { keepLatest } from '../../../../shared/keepLatest'
import { createWorkerClient } from '../workerCalls'

export interface DiagramRequest {
  source: string
  isLight: boolean
}

const draw = createWorkerClient<DiagramRequest, string>(
  () => new Worker(new URL('./diagram.worker.ts', import.meta.url), { type: 'module' }),
)

const latest = new Map<string, string>()
const MAX_KEPT = 50

const keyOf = ({ source, isLight }: DiagramRequest) => `${isLight} ${source}`

/** Returns a diagram from the cache. */
export const cachedDiagram = (request: DiagramRequest): string | undefined => latest.get(keyOf(request))

/** Returns a diagram as SVG. Rejects with the error in its source. */
export async function drawDiagram(request: DiagramRequest): Promise<string> {
  const svg = cachedDiagram(request) ?? sanitiseSvg(await draw(request))
  keepLatest(latest, keyOf(request), svg, MAX_KEPT)
  return svg
}

const purify = DOMPurify()
/** This blend mode makes parts invisible on a dark background. */
const MULTIPLIED = /mix-blend-mode:\s*multiply;?/g

/** Removes everything that could change the page or load external content. */
const sanitiseSvg = (svg: string): string =>
  purify.sanitize(svg.replaceAll(MULTIPLIED, ''), {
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
