/** Capitalizes each word and puts its other letters in lower case. */
export const titleCase = (text: string): string =>
  text.replace(/[A-Za-z\u00C0-\u024F]+/g, (word) => word[0]!.toUpperCase() + word.slice(1).toLowerCase())
