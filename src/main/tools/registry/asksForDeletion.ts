import { basename } from 'node:path'
import { literalPattern } from '../../base/text/literalPattern'

const deleting = '删除|删掉|删去|移除|清理|清除|干掉'
const deletion = new RegExp(String.raw`${deleting}|\b(?:remove|delete|del|rm)\b`, 'i')
/** "不用的" and "不要的" name what may go. */
const keeping =
  /[不别勿][^的]{0,3}[删清移动改碰]|禁止|保留|留着|留下|除了|之外|以外|还要|\b(?:not|never|keep|except|preserve)\b|n['’]t\b/i
/** A pasted output is no wish. */
const pasted = /```[^]*?(?:```|$)/g
const clauseEnd = /[，。；！？\n,;!?]|\.\s|并|然后|接着|同时|\bthen\b/i
const itemStart = /^\s*(?:[-*•+]|\d+[.、)])\s+/
const and = /、|和|以及|\band\b/i

/** Whether the user's own words want this very file or folder to go. In doubt they don't: then the user is asked. */
export function asksForDeletion(goal: string, path: string): boolean {
  const name = basename(path)
  if (!name) return false
  const named = mentionOf(name)
  let wish: 'delete' | 'keep' | undefined
  let isWanted = false
  for (const clause of goal.replace(pasted, '').split(clauseEnd)) {
    const own = keeping.test(clause) ? 'keep' : deletion.test(clause) ? 'delete' : undefined
    wish = own ?? wish
    const [mention, folder = ''] = named.exec(clause) ?? []
    if (mention === undefined || !isPlace(folder + name, path)) continue
    // What is only listed belongs to the words before the list.
    const items = clause.replace(itemStart, '').split(and)
    if (!own && !items.some((item) => item.replace(/["'“”「」《》`]/g, '').trim() === mention)) continue
    if (wish === 'keep') return false
    isWanted ||= wish === 'delete'
  }
  return isWanted
}

/** A whole name, with the folders that are told before it. Chinese ones are told from the words around them by a mark. */
function mentionOf(name: string): RegExp {
  const begin = /^\p{Script=Han}/u.test(name)
    ? String.raw`(?<![\p{L}\p{N}_.\-])|(?<=${deleting})`
    : String.raw`(?<![\w.\-])`
  const end = /\p{Script=Han}$/u.test(name) ? String.raw`(?![\p{L}\p{N}_])` : String.raw`(?![\w\-]|\.\w)`
  return new RegExp(
    String.raw`(?:${begin})((?:[\w.~@\-]*[\\/])*)${literalPattern(name)}${end}(?![\\/][^\s])`,
    'u',
  )
}

const isPlace = (told: string, path: string) =>
  `/${path}`.replaceAll('\\', '/').endsWith(`/${told.replaceAll('\\', '/').replace(/^(?:[.~]{0,2}\/)+/, '')}`)
