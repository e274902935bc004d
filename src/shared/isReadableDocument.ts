/** Whether the words in a file can be read, whatever surrounds them: office files, former workbooks, and PDF. */
export const isReadableDocument = (name: string): boolean =>
  /\.(?:docx|docm|pptx|pptm|xlsx|xlsm|xlsb|xls|ods|pdf)$/i.test(name)
