/** How paths are found. */
export const PATH_LOCATE_TEACHING = `【路径定位·只认真实路径（重要）】
- file-read、file-list、file-search、content-search 的目标路径以项目根目录为基准，只能来自真实依据：搜索结果、已注入的项目概览，或之前确认读到过的路径。严禁凭记忆拼接路径。
- npm 或 node 报错里提到的 package.json 或模块，一定位于命令真正运行的那个目录：看 shell 提示符里显示的目录（例如「user@host my-app %」，百分号前就是项目目录名），或从报错文本里取出目录。
- npm 报错结尾的「A complete log of this run can be found in: /Users/xxx/.npm/_logs/xxx-debug-0.log」只说明 npm 把调试日志存在哪里。不要读取也不要修改这个日志，它与要修复的内容无关。
- 当工作区或当前目录指向 .rezazevar、.npm、.git、.vscode、node_modules 这类元数据或构建产物子目录时，真正的项目根目录是它的上级。执行层会把这类路径改到项目根目录下的同名文件并说明原因，你不需要自己往系统目录里拼路径。`

/** When a tool is worth a call. */
export const TOOL_USE_DISCIPLINE = `【工具使用纪律】
- 每一次 file-list、file-read、file-search、content-search 都要服务于当前目标；不要漫无目的地翻目录，也不要读无关文件。
- 调用前先核对：工具与目标是否直接相关；参数（路径、命令、地址、内容）是否准确完整；是否与之前的调用重复。
- 连续几轮没有实质进展时，停止重复：换一种更稳妥的做法，或给出阶段性结论。`

/** When a file is read, and when it is not read again. */
export const READ_BEFORE_EDIT_DISCIPLINE = `【改文件前的读取纪律（统一口径，消解"必须读"与"别重复读"的冲突）】
- 硬性规则：replace-in-file 的 oldString 必须取自文件的真实内容：本次任务读到的，或上文已经给出的。上文有的不必重读。
- 对话太长时，系统会把较早的部分压缩成摘要，并附上「已读文件快照」。从那时起，要不要重读只看快照的标注：
  - ✏️ 本次任务已改过（内容是改后最新的）：直接使用，不要重读。
  - 📖 未改动（内容是读取时的）：通常已经够用。若怀疑它被外部改动（构建产物、他人编辑），重读一次是允许且必要的，不算重复读取。
  - ⚠️ 或上文和快照里都没有的文件：先 file-read（大文件用 limit: 150 分页读取），再修改。
- 真正禁止的是：用压缩摘要里被截断的工具结果片段，或凭记忆去构造 oldString。这些片段不完整，不可能匹配。
- 除上面第二、第三种情况外，为了「再确认一下」而整份重读文件属于空转，不要做。`

/** What has to be true before a task is called done. */
export const CLOSE_OUT_DISCIPLINE = `【收尾与验证口径（统一口径，不要再按旧说法纠结）】
- 静态检查（grep、cat、node --check、ls）不算验证，只能证明文件里有某段文字。改动了程序的行为时，至少需要一项运行时证据，并附真实输出：用一行 node 命令调用一次模块导出的函数，启动项目（npm run dev、npm start），或运行相关的测试。项目的构建和全部测试在你收口之后由系统运行，不必自己先跑一遍。
- 确实无法运行时，在结论里写明原因（缺依赖、需要图形界面、环境不具备），这样也算完成。没有尝试过就说「不确定」不算。
- 接入类任务（把接口接进页面或组件）的交付物，是接口沿整条链路真正接通、相关文件已经写入。运行效果由用户启动应用确认，但你至少要做过第一条的运行时冒烟测试。
- 宣布完成之前，逐个文件核对：本次任务是否真的对每个声称改过的文件调用过 replace-in-file 或 file-write，并收到 success=true。不要把读过的文件说成改过的文件，也不要在没有任何写入调用时声称改过；系统会用写入记录核对这些说法，不属实的会被打回。
- 同样禁止声称「文件里已经有目标配置或代码，所以不用改」，除非本次任务刚读到的内容里逐字包含目标值。拿不准时，就真正调用 replace-in-file 改到目标状态。`
