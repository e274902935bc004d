const questionWord =
  /怎么|怎样|如何|为什么|为何|什么|哪|谁|多少|是否|有没有|是不是|能不能|解释|说明|介绍|讲讲|讲解|总结|告诉我|\b(?:what|why|how|who|when|where|which|explain|describe|summari[sz]e|tell me)\b/i

const deed =
  /创建|新建|搭建|初始化|开发|做|写|改|修|加|增|删|移动|移到|复制|重命名|替换|生成|制作|导出|转换|转成|整理|安装|部署|运行|启动|跑|测试|执行|构建|编译|打包|提交|下载|保存|画|实现|完成|优化|重构|升级|配置|设置|换|调整|去掉|清理|清空|合并|拆分|简化|统一|隐藏|发布|推送|恢复|回滚|撤销|打开|关闭|停止|重启|卸载|接入|补上|补充|设计(?=[^，,。的]{0,12}(?:网站|网页|页面|首页|界面|图标|海报|应用|小程序|游戏|幻灯|ppt|logo))|(?<![\w./\\-])(?:create|write|make|build|fix|add|change|update|remove|delete|install|run|deploy|implement|refactor|generate|rename|move|convert|save)(?![\w/\\-]|\.\w)/i

/** Deeds that were done, or are asked about. */
const pastDeed = new RegExp(`(?:${deed.source})[改复好成入]?(?:了|过(?!程)|的|什么|哪|谁|多少|是)`, 'gi')

/** What is called after a deed, or quoted. */
const name =
  /配置文件|运行时|(?:安装|运行|启动|部署|构建|测试|执行)(?:步骤|方法|方式|日志|记录|结果|时间)|“[^”]*”|「[^」]*」|『[^』]*』|"[^"\n]*"|`[^`\n]*`/g

/** A text that is an answer by itself, unless it is to be kept somewhere. */
const shortText =
  /(?:写|编|作|来)[一两三几]?(?:首.*[诗词歌]|封.*(?:邮件|信)|[个则].*(?:笑话|故事|谜语)|[句段条篇].*(?:话|语|介绍|文案|口号|微信|短信|消息|朋友圈|评论|作文|日记)|副.*对联)吧?(?:[，,](?:发?给|题目|主题|关于|不超过|\d).*)?[。！!]?$|\b(?:write|compose)\b.*\b(?:poem|haiku|joke|story|song|slogan|letter)\b/i
const kept =
  /文件|保存|存[到为成]|文档|目录|网页|页面|程序|脚本|项目|word|pdf|html|\.[a-z]\w{0,4}\b|\bfiles?\b|\bpage\b/i

/** Whether a goal says where what it wants is to be. */
export const isKept = (goal: string): boolean => kept.test(goal)

/** Something is run so that the user hears how it went. */
const trial =
  /^(?!.*(?:修|改|解决|处理|加|写|删|换))(?:帮我|请)?(?:运行|跑|执行|测试|构建|编译|检查).{0,20}(?:看看|看一下|看下|告诉我).{0,12}$/

const fault =
  /报错|出错|崩溃|打不开|不工作|不能用|没反应|跑不起来|运行不了|\b(?:crash|broken|fails?|doesn't work)/i

const request =
  /帮我|帮忙|请你|麻烦|给我|把|^你?(?:能|可以|可否)|please|\b(?:can|could|would|will) you\b|^(?:let's|i want)/i

const condition = /^(?:如果|要是|假如|if|when)(?!.*就)/i

/** Whether a goal is done with an answer, and wants nothing changed, made or run. In doubt it wants something. */
export function onlyAsks(goal: string): boolean {
  if ((shortText.test(goal) || trial.test(goal.trim())) && !kept.test(goal)) return true
  const sentences = goal.replace(name, '它').match(/[^。！？!?；;\n]+[？?]?/g) ?? []
  return !sentences.some((sentence) => sentence.split(/[，,]|并且?|然后|\band\b/).some(isOrder))
}

/** Whether a goal is a question beyond doubt. Some that `onlyAsks` takes for one, such as "设计表结构", may be work. */
export const isQuestion = (goal: string): boolean =>
  /[?？吗呢]\s*$/.test(goal) && !request.test(goal.trim()) && onlyAsks(goal)

function isOrder(part: string): boolean {
  const clause = part.trim()
  if (condition.test(clause)) return false
  const isRequest = request.test(clause)
  const asked = clause.search(questionWord)
  const ordered = (isRequest ? clause : clause.replace(pastDeed, '')).search(deed)
  if (ordered < 0) return asked < 0 && fault.test(clause)
  if (asked >= 0 && asked < ordered) return false
  return isRequest || !/(?:[？?吗么呢谁]|哪[里儿]|多少)$/.test(clause)
}
