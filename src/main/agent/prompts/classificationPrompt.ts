/*
 * Builds the instructions by which a model sorts a goal into a category and describes it as JSON.
 * Four fixed texts come first: the role, the form of the answer, the rules for categories and the
 * remaining rules. Earlier tasks follow only if there are any, so prompts with different histories
 * share the same beginning. The rules refer to the fields of the form by name, so the texts have
 * to change together.
 */
import type { EarlierTask } from '../classify/classification'

/** The goal follows as the user's message. Whoever waits for the answer waits for each of its words. */
export function classificationPrompt(history: EarlierTask[]): string {
  const rules = [intro, ANSWER_TEMPLATE, CATEGORY_RULES, OTHER_RULES]
  return [...rules, ...(history.length > 0 ? [describeHistory(history)] : [])].join('\n\n')
}

function describeHistory(history: EarlierTask[]): string {
  const lines = history.map(({ goal, files }, index) => {
    const made = files.map(({ name, type }) => `${name}(${type})`).join(', ')
    // Counts from 1. The goal 写周报 with the file `a.docx` of type `docx` gives `[对话1] 用户: 写周报 |
    // 已生成: a.docx(docx)`; without files `made` is empty and the part from the bar on is missing.
    return `[对话${index + 1}] 用户: ${goal}${made && ` | 已生成: ${made}`}`
  })
  return `**前序对话上下文**：\n${lines.join('\n')}`
}

const intro = '你是一个任务分析专家。请分析用户输入，返回 JSON 格式的分析结果。'

/**
 * A form to fill in, not valid JSON itself: bars separate the choices, and remarks stand beside
 * some values. `OTHER_RULES` uses `modification.type`, `hasTableIntent`, `tableType` and
 * `suggestedColumns` under these same names.
 */
const ANSWER_TEMPLATE = `请输出以下 JSON（不要 Markdown 标记，只输出纯 JSON）。不适用的字段直接省略：非文档任务没有 docParams，不是修改时没有 modification。
{
  "category": "doc-gen | code-task | tool-task | qa",
  "confidence": 0.0-1.0,
  "docParams": {
    "type": "文档类型，如报告、文章、表格、清单、PPT、方案、策划案、合同、简历、手册、说明书、指南、周报、总结、论文、剧本、教案、日程、通知、公函、信件、备忘录",
    "format": "xlsx | docx | pptx | md",
    "length": "篇幅，如 2000字、3页",
    "language": "中文 | 英文 | 双语",
    "tone": "正式 | 口语 | 学术 | 营销 | 技术",
    "audience": "受众，如管理层、客户、大众、学生、工程师",
    "isOutline": true 或 false（是否先出大纲）
  },
  "complexity": {
    "level": 1-5,
    "reason": "判断理由，十个字以内"
  },
  "modification": {
    "type": "chapter | chapter-insert | xlsx-append | docx-to-xlsx | format-convert | none",
    "description": "修改内容的描述",
    "targetSection": "要修改的章节",
    "needsPreviousFile": true 或 false（是否需要前序文件）,
    "hasTableIntent": true 或 false（修改章节时是否要求表格）,
    "tableType": "markdown | xlsx",
    "suggestedColumns": ["从需求中提取的列名"],
    "newChapterTitle": "要插入的新章节标题",
    "insertAfter": "插入在哪个章节、小节或段落之后"
  },
  "relatedToPrevious": true 或 false（是否延续前序对话的主题）
}`

/**
 * Programming takes precedence over documents. Between the last two categories the purpose
 * decides, not the means: asking for an exchange rate needs the web but changes nothing, so it is
 * `qa`.
 */
const CATEGORY_RULES = `**分类规则**（⚠️ 优先保证 code-task 不会被误判为 doc-gen）：
- code-task：一切涉及编程、代码、开发、脚本、命令行工具或自动化的操作。包括编写函数、类、组件、模块、API、工具、爬虫、插件、程序包；修改、重构、调试、优化代码；配置项目、安装依赖、构建部署；SQL、正则、Shell 脚本和数据处理逻辑。只要是要求编写、修改、实现或开发程序，无论是否出现“代码”二字都属于此类，例如“写一个文件搜索工具”“实现爬虫”“帮我写一个下载脚本”“开发一个插件”“写一个定时任务”。
- doc-gen：要求撰写、生成、创建、制作或列出纯文本或文档内容（清单、表格、报告、方案、周报、合同、简历、论文、PPT），可以导出为 .docx、.xlsx、.pptx 或 .md。凡涉及程序、代码、脚本、工具、组件、函数、类、插件、模块、API、服务、爬虫、算法或自动化，一律归 code-task。
- tool-task：需要多步工具编排或操作本机环境的任务：文件系统操作（创建、复制、移动、删除、重命名、读写、编辑）、终端命令、运行脚本、批量处理、格式转换。分界线：任务的目的是改变某个东西的状态。
- qa：纯提问、闲聊、咨询，以及一次性的信息查询，如天气、时间、日期、汇率、股价、新闻、百科、名词解释、“帮我查一下 XX”。判断标准：用户只要一个答案，不要文件，也不需要多步操作；允许联网搜索一次。真实反例：曾把天气提问误判为 tool-task，一句闲聊因此被升级成完整的智能体流程。“现在几点”“美元汇率多少”“XX 是什么意思”都是 qa；需要联网不是判为 tool-task 的理由。`

/**
 * Without earlier tasks the model is told to answer `none` and `false`, which fits a prompt that
 * then has no history section. For the format, what is delivered counts: a report with a table in
 * it is `docx`, a price list `xlsx`.
 */
const OTHER_RULES = `**复杂度评估规则**：
- 1 级：简单清单，500 字以内或一张表格。例：“列一份购物清单”“做一张值日表”。
- 2 级：短文档或通知，500-1500 字，结构简单。例：“写一份放假通知”“写一封感谢信”。
- 3 级：标准报告或方案，1500-5000 字，多个章节。例：“写一份季度工作报告”“写一个活动策划方案”。
- 4 级：复杂文档，5000-15000 字，多层结构，需要调研。例：“写一份市场调研报告”“写一份完整的技术方案”。
- 5 级：超大型文档，15000 字以上，或要求深度研究、数据分析。例：“写一篇硕士论文”“写一份行业白皮书”。

**修改意图规则**（仅在有前序对话时判断，否则为 none）：
- chapter：修改某个章节或部分。
- chapter-insert：在指定位置插入新的章节、小节或段落。关键词：插入、添加、新增、增加、在...后/后面/之后。
- xlsx-append：向已有表格追加数据。
- docx-to-xlsx：把已有文档转成表格。
- format-convert：转换格式，如“转成 Word 版”。
- none：不是修改。

**表格意图规则**：modification.type 为 chapter 且需求提到表格、数据、统计或 Excel 时，hasTableIntent 为 true。表格在文档内部时 tableType 为 markdown，明确提到 Excel 或 xlsx 时为 xlsx。suggestedColumns 填从需求中提取的列名。

**相关性规则**（仅在有前序对话时判断，否则为 false）：
- true：当前任务与前序任务的主题、领域或语境相同。例：“写旅行计划”→“把景点写详细些”；“写季度总结”→“做成幻灯片”；“写产品介绍”→“再写一版英文的”；“列采购清单”→“算一下总预算”。
- false：完全不同的主题。例：“写旅行计划”→“写一份劳动合同”；“写季度总结”→“写一首诗”；“列采购清单”→“写自我介绍”。没有明显联系的新任务一律为 false。
- 判断标准：核心主题、涉及对象和使用场景是否重叠。

**格式推断规则**：根据完整意图判断格式，不要只看关键词；区分“文档里的内容”和“文档本身的格式”。
- 论文、报告、方案里包含表格、流程图或统计数据：docx，表格以 Markdown 写在文档内部。
- 交付物本身就是表格（库存表、考勤表、报价单、工资表、物料清单、财务报表、带价格的产品目录）：xlsx。
- 例：“写一份含数据表格的销售分析报告”→ docx；“做一张员工考勤表”→ xlsx；“论文里加一个流程图”→ docx；“整理一份产品报价单”→ xlsx；“做一个融资路演”→ pptx；“写一份带预算表的活动方案”→ docx。
- 不明确时根据文档类型推断。`
