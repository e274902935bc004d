const deed =
  /(?:已经?|都|刚刚?)[^，。；\n]{0,40}(?:写入|写好|写到|保存|存到|存为|改成|改为|改好|修改|创建|新建|建好|删除|删掉|移到|放到)|(?:写|改|存|建|删|修)好了|\bI(?:'ve| have) (?:\w+ )?(?:created|written|saved|updated|changed|fixed|deleted|moved)\b/i
const file =
  /文件|目录|(?<![\w.-])(?!(?:node|vue|react|next|nuxt|three|express)\.js\b)[\w-]+\.[a-z]\w{0,4}\b/i
const offer = /如果|需要|可以|是否|要不要|\bif\b|\bcan\b/i

/** Whether an answer says that it has changed files: in one sentence, and not as an offer. */
export function claimsToHaveChangedFiles(answer: string): boolean {
  return answer
    .split(/[。！？!?\n]/)
    .some((sentence) => deed.test(sentence) && file.test(sentence) && !offer.test(sentence))
}
