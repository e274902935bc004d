/** Whether the words in a file can be read, whatever surrounds them: office files of today, and PDF. */
export const isReadableDocument = (name: string): boolean =>
  /\.(?:docx|docm|pptx|pptm|xlsx|xlsm|pdf)$/i.test(name)
