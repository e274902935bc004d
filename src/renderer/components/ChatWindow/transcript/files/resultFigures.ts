/** Extracts the word count and the name of a document from a result text, if it contains them. */
export function resultFigures(result: string): { words?: number; name?: string } {
  const words = /总字数约\s*([\d,]*\d)\s*字/.exec(result)?.[1]
  const name = /已完成\s*[「"]\s*([^「」"\n]+?)\s*[」"]\s*的生成/.exec(result)?.[1]
  return { ...(words && { words: Number(words.replaceAll(',', '')) }), ...(name && { name }) }
}
