import { readBeginning } from '../../workspace/files/readBeginning'

const exportLine =
  /^\s*export(?:\s*\{|\s+(?:default|(?:async\s+)?(?:function|const|let|class|interface|type|enum))\b)/
const propsLine = /defineProps|props\s*[:=]|@Prop|interface\s+\w*Props\b/

/** Returns the first lines in a file that declare exports, then those that declare component props. */
export async function extractExportSignatures(path: string, limit = 6): Promise<string[]> {
  const lines = (await readBeginning(path, 4000)).split('\n')
  const offers = lines.filter((line) => exportLine.test(line))
  const takes = lines.filter((line) => !exportLine.test(line) && propsLine.test(line))
  return [...offers, ...takes].slice(0, limit).map((line) => `      · ${line.trim().slice(0, 120)}`)
}
