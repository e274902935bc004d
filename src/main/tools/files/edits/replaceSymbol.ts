import type { LanguageServers } from '../languageServers'
import { replaceDeclaration } from './replaceDeclaration'

interface SymbolEdit {
  path: string
  text: string
  symbol: string
  newString: string
}

/** Replaces a whole function, class or method that is known by its name. */
export async function replaceSymbol(
  { path, text, symbol, newString }: SymbolEdit,
  servers: LanguageServers | undefined,
): Promise<{ text: string; replaced: number }> {
  const found = await servers?.findSymbolRangeByLsp(path, text, symbol)
  // What a server says of another reading of the text would hit the wrong place.
  if (!found || !text.slice(found.startByte, found.endByte).includes(symbol))
    throw new Error(`无法按名称找到「${symbol}」：请改用 oldString，写出要替换的原文`)
  if (found.declarations > 1)
    throw new Error(
      `「${symbol}」在文件中声明了 ${found.declarations} 次，不能确定是哪一处：请改用 oldString，写出要替换的原文`,
    )
  const changed = replaceDeclaration(text, { start: found.startByte, end: found.endByte }, newString)
  if (changed === text) throw new Error(`「${symbol}」已经与 newString 相同，没有需要修改的内容`)
  return { text: changed, replaced: 1 }
}
