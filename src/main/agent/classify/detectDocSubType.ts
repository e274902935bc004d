/** The first row with a word in the document's type decides. */
const wordsOfSubType: [string, string[]][] = [
  ['thesis', ['论文', '毕业论文', '学位论文', '学术论文', '开题报告']],
  ['contract', ['合同', '协议', '标书', '招投标']],
  ['policy', ['制度', '规章', '管理办法', '规范', '条例']],
  ['proposal', ['方案', '计划书', '规划', '企划', '策划']],
  ['list', ['清单', '列表', '待办', '日程', '时间表', '计划表']],
  ['meeting-minutes', ['会议纪要', '会议记录', '会议总结', '会议记要']],
  ['summary', ['总结', '周报', '月报', '年报', '年度总结', '工作总结', '工作总汇']],
  ['newsletter', ['新闻稿', '通讯', '简报', '快讯', '新闻简报']],
  ['speech', ['发言稿', '演讲稿', '致辞', '主持词', '串词']],
  ['report', ['报告', '分析报告', '调研']],
  ['ad-copy', ['广告', '推广文案', '宣传稿', '营销文案']],
  ['creative', ['故事', '小说', '散文', '诗歌']],
  ['letter', ['通知', '函', '信', '备忘录']],
  ['manual', ['手册', '指南', '说明书', '教程', '指导', '入门']],
  ['resume', ['简历', '履历', 'cv']],
  ['slides', ['ppt', '演示', '幻灯片', '课件', '汇报']],
]

/**
 * Lower-casing lets PPT and CV match their rows. The order of the rows settles mixed names: 项目方案总结
 * becomes proposal, because 方案 stands above 总结.
 */
export function detectDocSubType(type: string, format: string): string {
  const text = type.toLowerCase()
  const row = wordsOfSubType.find(([, words]) => words.some((word) => text.includes(word)))
  // The format counts only when no word matched, so an empty type with the format pptx gives
  // slides. Other formats, an empty one included, give general.
  return row?.[0] ?? (format === 'pptx' ? 'slides' : 'general')
}
