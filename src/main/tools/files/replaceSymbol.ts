import type { LanguageServers } from './languageServers'
import { replaceDeclaration } from '../edits/replaceDeclaration'

interface SymbolEdit {
  path: string
  text: string
  symbol: string
  newString: string
}

/** Replaces a whole function, class or method, found by its name. */
export async function replaceSymbol(
  { path, text, symbol, newString }: SymbolEdit,
  servers: LanguageServers | undefined,
): Promise<{ text: string; replaced: number; note?: string }> {
  const found = await servers?.findSymbolRangeByLsp(path, text, symbol)
  const old = found && text.slice(found.startByte, found.endByte)
  // The range is wrong if the server has an older version of the text. For variables, some servers return only the
  // name.
  if (!found || !old?.includes(symbol) || old === symbol)
    throw new Error(`无法按名称找到「${symbol}」：请改用 oldString，写出要替换的原文`)
  if (found.declarations > 1)
    throw new Error(
      `「${symbol}」在文件中声明了 ${found.declarations} 次，不能确定是哪一处：请改用 oldString，写出要替换的原文`,
    )
  const { text: changed, kept } = replaceDeclaration(
    text,
    { start: found.startByte, end: found.endByte },
    newString,
  )
  if (changed === text) throw new Error(`「${symbol}」已经与 newString 相同，没有需要修改的内容`)
  const note = kept ? `newString 没有写原有的 ${kept.trim()}，已保留；要去掉它，请用 oldString` : undefined
  return { text: changed, replaced: 1, note }
}
