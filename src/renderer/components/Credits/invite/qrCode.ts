import { renderSVG } from 'uqr'

/** Returns a QR code as a data URL. The border is measured in modules. */
export const qrCode = (text: string, blackColor: string, border: number): string =>
  `data:image/svg+xml,${encodeURIComponent(
    renderSVG(text, { blackColor, border }).replace('<svg', '<svg width="560" height="560"'),
  )}`
