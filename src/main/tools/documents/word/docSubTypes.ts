/**
 * Default formatting of a document type. Font sizes are in half-points, lengths in twentieths of a point, line
 * spacing in 240ths of a line.
 */
export interface WordDefaults {
  font?: string
  englishFont?: string
  size?: number
  lineSpacing?: number
  firstLineIndent?: number
  headingFont?: string
  pageMargins?: { top: number; bottom: number; left: number; right: number }
  /** The font sizes of heading levels 1 to 6. */
  headingSizes?: number[]
  /** The exact line heights of heading levels 1 to 3. */
  headingLineSpacing?: number[]
}

/** The expected content and formatting of a document type. */
interface DocTypeStandard {
  label: string
  requiredSections: string[]
  recommendedSections: string[]
  strictHeadingLevel: boolean
  requireToc: boolean
  /** The deepest heading level in the table of contents. */
  contentsDepth: number
  docxOverrides?: WordDefaults
  pptxChecks?: { minSlides: number; requireThankYouSlide: boolean }
}

type Row = [
  label: string,
  required: string,
  recommended: string,
  contentsDepth: number,
  more?: Partial<DocTypeStandard>,
]

const rows = {
  thesis: [
    '论文',
    '摘要 关键词 参考文献',
    '绪论 文献综述 研究方法 结论 致谢 附录',
    4,
    {
      strictHeadingLevel: true,
      requireToc: true,
      docxOverrides: {
        font: 'SimSun',
        englishFont: 'Times New Roman',
        size: 24,
        lineSpacing: 360,
        firstLineIndent: 480,
        headingFont: 'SimHei',
        pageMargins: { top: 1417, bottom: 1417, left: 1701, right: 1417 },
        headingSizes: [32, 28, 24, 24, 21, 21],
        headingLineSpacing: [480, 440, 400],
      },
    },
  ],
  report: [
    '报告',
    '概述 结论',
    '背景 分析 建议 展望',
    3,
    { docxOverrides: { font: 'SimSun', size: 24, lineSpacing: 360 } },
  ],
  speech: [
    '演讲稿',
    '开场 结束',
    '问候 主体 互动 致谢',
    2,
    { docxOverrides: { font: 'Microsoft YaHei', size: 28, lineSpacing: 400, headingFont: 'SimHei' } },
  ],
  contract: [
    '合同',
    '甲方 乙方 违约 争议',
    '权利 义务 保密 生效 签署',
    3,
    { strictHeadingLevel: true, docxOverrides: { font: 'SimSun', size: 24, lineSpacing: 360 } },
  ],
  policy: [
    '规章制度',
    '总则 附则',
    '职责 管理 奖惩 修订',
    3,
    { strictHeadingLevel: true, docxOverrides: { font: 'FangSong', size: 24, lineSpacing: 480 } },
  ],
  proposal: [
    '方案/计划书',
    '背景 目标 方案',
    '实施 预算 风险 效果 里程碑',
    3,
    { requireToc: true, docxOverrides: { font: 'Microsoft YaHei', size: 22, lineSpacing: 360 } },
  ],
  manual: [
    '手册/说明书',
    '概述 功能',
    '快速开始 安装 使用 注意事项 常见问题',
    3,
    { requireToc: true, docxOverrides: { font: 'Microsoft YaHei', size: 22, lineSpacing: 360 } },
  ],
  newsletter: ['新闻稿', '导语 正文', '背景 展望 联系方式', 2],
  'meeting-minutes': ['会议纪要', '时间 地点 参会 议题', '决议 待办 下次会议', 2],
  summary: ['总结', '概述 成果', '问题 计划 建议', 2],
  slides: [
    '演示文稿',
    '封面 总结',
    '目录 背景 方案 致谢',
    2,
    { pptxChecks: { minSlides: 3, requireThankYouSlide: true } },
  ],
  letter: ['函/通知', '正文 日期', '称呼 落款 附件', 2],
  resume: ['简历', '个人信息 教育 工作', '技能 项目 证书', 2],
  creative: ['创作', '', '', 3],
  'ad-copy': ['广告文案', '', '标题 正文 行动号召', 2],
  list: ['清单/列表', '', '', 2],
  general: ['通用文档', '', '', 3],
} satisfies Record<string, Row>

export const DOC_TYPE_STANDARDS = Object.fromEntries(
  Object.entries<Row>(rows).map(([key, row]) => [key, standard(row)]),
) as Record<keyof typeof rows, DocTypeStandard>

/** Returns the standard of a document type, or the one for general documents if the type is unknown. */
export function getDocTypeStandard(key?: string): DocTypeStandard {
  const known = key !== undefined && Object.hasOwn(rows, key)
  return DOC_TYPE_STANDARDS[known ? (key as keyof typeof rows) : 'general']
}

function standard([label, required, recommended, contentsDepth, more]: Row): DocTypeStandard {
  const words = (text: string) => text.split(' ').filter(Boolean)
  return {
    label,
    requiredSections: words(required),
    recommendedSections: words(recommended),
    strictHeadingLevel: false,
    requireToc: false,
    contentsDepth,
    ...more,
  }
}
