/**
 * Returns whether text can be extracted from a file of this name: office documents, old Excel workbooks and PDF files.
 */
export const isReadableDocument = (name: string): boolean =>
  /\.(?:docx|docm|pptx|pptm|xlsx|xlsm|xlsb|xls|ods|pdf)$/i.test(name)
