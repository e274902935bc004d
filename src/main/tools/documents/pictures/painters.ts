import type { DrawDiagram } from '../diagrams/createDiagramPainter'
import type { DrawPicture } from './readPicture'

/** The functions that draw pictures for documents in the local browser. */
export interface Painters {
  drawDiagram?: DrawDiagram
  drawPicture?: DrawPicture
}
