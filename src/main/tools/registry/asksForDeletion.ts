import { basename } from 'node:path'

const deletion = /删除|删掉|删去|移除|清理|清除|干掉|\b(?:remove|delete|del|rm)\b/i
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
  let wish: 'delete' | 'keep' | undefined
  let isWanted = false
  for (const clause of goal.replace(pasted, '').split(clauseEnd)) {
    const own = keeping.test(clause) ? 'keep' : deletion.test(clause) ? 'delete' : undefined
    wish = own ?? wish
    const mention = mentionIn(clause, path)
    if (mention === undefined) continue
    // What is only listed belongs to the words before the list.
    const items = clause.replace(itemStart, '').split(and)
    if (!own && !items.some((item) => item.replace(/["'“”「」《》`]/g, '').trim() === mention)) continue
    if (wish === 'keep') return false
    isWanted ||= wish === 'delete'
  }
  return isWanted
}

const lastWord = /[^\s"'“”「」《》`、（）()]*$/
/** "删除 a.ts 里的注释" and "remove the comments from a.ts" leave the file. */
const partBefore = /(?:从|\b(?:from|in|inside|of))\s*["'“「《`]?$/i
const partBehind = /^["'”」》`]?\s*(?:目录|文件夹?)?(?:中|里|内|下|上|的)/
const nameGoesOn = /^(?:[\w-]|\.\w|[\\/]\S)/

/** The path as a clause names it, if it means the thing itself. */
function mentionIn(clause: string, path: string): string | undefined {
  const name = basename(path)
  if (!name) return undefined
  for (let at = clause.indexOf(name); at >= 0; at = clause.indexOf(name, at + 1)) {
    const behind = clause.slice(at + name.length)
    const told = (lastWord.exec(clause.slice(0, at))?.[0] ?? '') + name
    const before = clause.slice(0, at + name.length - told.length)
    if (nameGoesOn.test(behind) || partBehind.test(behind) || partBefore.test(before)) continue
    if (isPlace(told, path)) return told
  }
  return undefined
}

/** Whether a path ends as it is told: "删除src/a.ts" tells of src/a.ts, and "mysrc/a.ts" doesn't. */
function isPlace(told: string, path: string): boolean {
  const names = told.replace(/^(?:[.~]{1,2}[\\/])+/, '').split(/[\\/]/)
  const [first = '', ...others] = path.split(/[\\/]/).slice(-names.length)
  return names.slice(1).join('/') === others.join('/') && endsInName(names[0] ?? '', first)
}

/** Chinese names are told from the words before them only by what these are. */
function endsInName(words: string, name: string): boolean {
  const before = words.slice(0, words.length - name.length)
  if (!words.endsWith(name) || !before) return words === name
  return /^\p{Script=Han}/u.test(name) ? /(?:[除掉去理把和]|文件)$/.test(before) : !/[\w.从-]$/.test(before)
}
