import { renderSVG } from 'uqr'

/** A picture of the text for a phone's camera, as an address. The margin counts in modules. */
export const qrCode = (text: string, blackColor: string, border: number): string =>
  `data:image/svg+xml,${encodeURIComponent(
    renderSVG(text, { blackColor, border }).replace('<svg', '<svg width="560" height="560"'),
  )}`
