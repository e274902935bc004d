import { readBeginning } from '../../workspace/files/readBeginning'

const exported =
  /^\s*export(?:\s*\{|\s+(?:default|(?:async\s+)?(?:function|const|let|class|interface|type|enum))\b)/
const property = /defineProps|props\s*[:=]|@Prop|interface\s+\w*Props\b/

/** The first lines of a file that say what it offers and what it takes. */
export async function extractExportSignatures(path: string, limit = 6): Promise<string[]> {
  const lines = (await readBeginning(path, 4000)).split('\n')
  const offers = lines.filter((line) => exported.test(line))
  const takes = lines.filter((line) => !exported.test(line) && property.test(line))
  return [...offers, ...takes].slice(0, limit).map((line) => `      · ${line.trim().slice(0, 120)}`)
}
