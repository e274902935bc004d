import type { DrawDiagram } from '../diagrams/createDiagramPainter'
import type { DrawPicture } from './readPicture'

/** What draws pictures for documents with this machine's browser. */
export interface Painters {
  drawDiagram?: DrawDiagram
  drawPicture?: DrawPicture
}
