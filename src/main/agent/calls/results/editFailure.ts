import { readText } from '../../../workspace/files/readText'
import type { CallSurroundings, PreparedCall } from '../PreparedCall'
import type { CallMemory } from '../CallMemory'

const keptFailures = 8
const longestShown = 4000

/** Advice for an edit that has failed; nothing for a first, plain failure. */
export async function editFailureGuide(
  { name, args, effects }: PreparedCall,
  error: string,
  { memory, iteration }: CallSurroundings,
): Promise<string> {
  const [target] = effects.writes
  if (!target) return ''
  const newString = typeof args.newString === 'string' ? args.newString : ''
  const { repeated, firstIteration } = recordEditFailure(memory, `${name}#${newString}#${error}`, iteration)
  const fileFailCount = (memory.fileEditFailCount.get(target) ?? 0) + 1
  memory.fileEditFailCount.set(target, fileFailCount)
  const isCutContent = /content 不完整\/残缺|禁止写入坏文件|空白骨架/.test(error)
  if (!isCutContent && !repeated && fileFailCount < 2) return ''
  const { content = '' } = await readText(target).catch(() => ({ content: undefined }))
  const advice = isCutContent
    ? cutContentGuide(target)
    : buildEditFailureGuide({ firstIteration, fileFailCount, filePath: target })
  return `\n\n${advice}${content && shownContent(target, content, String(args.oldString ?? ''))}`
}

function recordEditFailure({ recentEditFailures: known }: CallMemory, sig: string, iteration: number) {
  const same = known.find((failure) => failure.sig === sig)
  if (same) return { repeated: true, firstIteration: same.iteration }
  known.push({ sig, iteration })
  if (known.length > keptFailures) known.shift()
  return { repeated: false, firstIteration: iteration }
}

function cutContentGuide(target: string): string {
  return `⚠️ file-write 因「content 不完整/残缺」被拦截：你提交的全文内容不完整（可能是被截断的片段或空白骨架），禁止直接写入以免损坏文件。请改用局部修改路径：
① 先用 file-read 读取 ${target} 的**最新真实内容**；
② 再用 replace-in-file（oldString→newString 精确替换）或 code-insert（按行号插入）做**局部**修改；
③ 不要再提交残缺全文（file-write 整文件重写正是本次失败源）。`
}

interface EditFailure {
  /** The round in which the same failure came first. */
  firstIteration: number
  fileFailCount: number
  filePath: string
}

function buildEditFailureGuide({ firstIteration, fileFailCount, filePath }: EditFailure): string {
  const problem =
    fileFailCount >= 2
      ? `🛑 已对文件「${filePath}」连续编辑失败 ${fileFailCount} 次。请**立即停止编辑此文件**，不要再次提交相同/类似的坏内容——继续尝试必然再次被拦截。请改为：向用户清楚说明该文件当前的阻塞原因（如无法在不破坏结构的前提下完成该改动、或该改动依赖后端未提供的接口），由用户决定下一步，而不是自己无限重试。
⛔ 同时**禁止再用「深度思考」反复重新推导同一套修改方案**——你每轮重推的结论一致，纯属空耗轮次。请直接采用「已读取到的磁盘真实内容」或已通过 replace-in-file 的 oldString 精确替换结果落地；若仍无法安全修改，按上句向用户说明阻塞并停止，不要卡在「想」里。`
      : `⚠️ 重复失败：你提交的内容与第 ${firstIteration} 轮触发的**报错完全相同**（newString 一字未改、语法错误位置一致）。继续提交必然再次被拦截，请立即停止盲目重试。`
  return `${problem}
可改走以下任一条路：
① 先用 file-read 重新读取目标文件的**最新真实内容**，再基于真实内容重新构造 newString（禁止凭旧缓存/对话摘要拼代码）；
② 改用 file-write 一次性写入完整文件（适合大段重写，绕开行号锚定错位）；
③ 改用 replace-in-file（oldString→newString 精确替换，基于刚 file-read 到的真实内容构造，避免手抄行号错位）。`
}

function shownContent(path: string, content: string, oldString: string): string {
  const lines = content.split('\n')
  const first = firstLineShown(lines, oldString)
  const text = lines.slice(first).join('\n')
  const shown = text.length > longestShown ? `${text.slice(0, longestShown)}\n...（文件过长已截断）` : text
  const from = first > 0 ? `，从第 ${first + 1} 行起` : ''
  return `\n\n以下是「${path}」的**当前磁盘真实内容**（请以此为准，不要凭记忆拼代码${from}）：\n──── ${path} ────\n${shown}`
}

const linesBefore = 10

/** Of a long file the place counts that the edit was meant for, if any of its lines stands there. */
function firstLineShown(lines: string[], oldString: string): number {
  const meant = new Set(oldString.split('\n').map((line) => line.trim()))
  const found = lines.findIndex((line) => line.trim().length > 5 && meant.has(line.trim()))
  return Math.max(0, found - linesBefore)
}
