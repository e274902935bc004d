/** The encodings in which the editor can open and save a text, by the names that it shows. */
export const textEncodings = [
  'UTF-8',
  'UTF-8 with BOM',
  'UTF-16 LE',
  'UTF-16 BE',
  'ISO 8859-1',
  'Windows 1252',
  'GBK',
  'GB 2312',
  'Big5',
  'Shift JIS',
] as const

export type TextEncoding = (typeof textEncodings)[number]
