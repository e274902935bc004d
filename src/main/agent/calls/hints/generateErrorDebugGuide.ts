/**
 * What to do about the kind of error that a batch of calls ran into: the first that fits what has gone wrong just now,
 * else before in this run.
 */
export function generateErrorDebugGuide(
  errorHistory: readonly string[],
  consecutiveErrors: number,
  latest: readonly string[] = [],
): string {
  const guide = guideTo(latest.join('\n')) ?? guideTo(errorHistory.join('\n'))
  return guide ?? (consecutiveErrors >= 3 ? changeApproach : tryOtherwise)
}

function guideTo(errors: string): string | undefined {
  if (!errors) return undefined
  const missing = missingTool.exec(errors)?.[1]
  for (const [pattern, guide] of guides) {
    if (guide === noSuchTool) {
      if (missing && !/shell/i.test(missing)) return noSuchTool(missing)
    } else if (pattern.test(errors)) return guide as string
  }
  return undefined
}

const missingTool =
  /(?:工具|tool)\s*["'「]?([\w-]+)["'」]?\s*(?:不存在|不可用|not found|not available|unknown)/i

const noSuchTool = (
  name: string,
) => `⚠️ 检测到你调用了不存在的工具「${name}」，继续调用只会得到同样的错误。请立即停止调用它，改用真实存在的工具：
- 编辑代码：replace-in-file 或 file-write
- 读取文件：file-read
- 列出目录：file-list
- 搜索代码：content-search
- 执行命令：shell-exec（只在需要时）
注意：计划要改不等于已经改了，只有真正调用工具并成功落盘，才能说已完成。`

/** In the order in which they are tried. */
const guides: [RegExp, string | typeof noSuchTool][] = [
  [
    /参数是占位符|占位符\/伪内容/,
    `🛑 检测到你连续用**占位符**充当工具参数（content、command 或 cwd 写成了省略号、"TODO" 或"待补充"）。
这不是格式问题，而是缺少真实内容。请二选一：
1. 把完整、真实的内容或命令写进参数后再调用；
2. 还不知道要写什么时停止调用，先用 file-read 读取目标文件，或向用户确认。`,
  ],
  [missingTool, noSuchTool],
  [
    /(?:工具|tool)?\s*["'「]?shell(?:-exec)?["'」]?\s*(?:不存在|不可用|not (?:found|available)|unknown)/i,
    `⚠️ 检测到 shell 工具不存在：当前环境未提供 shell 命令执行能力，继续调用 shell 只会得到同样的错误。
- 不要再调用 shell（包括 npm、npx、node、cd）；
- 构建、测试和落盘检查由系统在你收口后自动进行，失败会退回给你；
- 用 file-write 或 replace-in-file 把代码和配置写完整即可收口；
- 不要创建 run-tests.sh、verify.js 之类的验证脚本。`,
  ],
  [
    /rolldown.*binding|Cannot find native binding/,
    `⚠️ 检测到 npm 原生绑定缺失（rolldown native binding），这是 npm 对 optionalDependencies 的已知 bug。请任选一种：
- 执行 pnpm install 或 yarn install
- 删除 node_modules 和锁文件后重新 npm install
- 用 npx vite 启动`,
  ],
  [
    /command not found|exitCode\D{0,3}127(?![\d.])|\bvite:?\s*(?:command\s*)?not found|\bsh:\s*\w+:?\s*(?:not found|command)/i,
    `⚠️ 检测到"命令未找到"错误，可能是因为依赖尚未安装或项目配置有问题。建议：
- 确认 node_modules 存在且完整：test -d node_modules && echo 已安装 || echo 未安装
- 使用 npx vite 而不是 npm run dev
- npm install 超时时加上 --timeout=120000
- 或改用 pnpm install`,
  ],
  [
    /(?:npm|pnpm|yarn).*\b(?:install|i)\b.*(?:timeout|ETIMEDOUT|timed out|time out|\d+\s*ms|socket)/i,
    `⚠️ npm install 超时或网络问题。建议：
- npm install --timeout=180000
- 改用 pnpm install
- 改用国内的 npm 镜像源安装
- 启动开发服务器时，先直接试 npx vite，再考虑重新安装`,
  ],
  [
    /(?:Error|MODULE_NOT_FOUND).*Cannot find module/i,
    `⚠️ 检测到模块未找到错误，通常是因为依赖安装不完整或使用错误的包管理器。建议：
- 确认 package-lock.json 存在
- 用 pnpm install --no-frozen-lockfile 重新安装
- 或用 npm install 安装缺少的那个模块`,
  ],
  [
    /EADDRINUSE|port.*(?:busy|in use)|address already in use/i,
    `⚠️ 检测到端口被占用。建议：
- 换一个端口，例如加上 --port 5174
- 确认占用端口的进程是本任务启动的，再结束它`,
  ],
  [
    /error during build|Build failed|Failed to compile|compilation failed|TS\d+: |SyntaxError|Unexpected token|Cannot find module|Module not found|export.*was not found|ERR_PNPM_NO_MATCHING_VERSION|vite:error|Rollup failed/i,
    `⚠️ 检测到构建/编译失败，这是代码或配置的 bug，**继续重启/重新 install 不会解决**。请立即：
1. 读完整的错误输出，找到文件、行号和名称；
2. 用 file-read 读取该文件，用 content-search 搜索相关引用；
3. 用 replace-in-file 或 file-write 修复，再重新执行命令。
禁止重复执行同一启动命令或仅更换启动方式（npx/换端口不算修复）。`,
  ],
  [
    /template or script|\[vue\/compiler-sfc\]|缺少.*(?:template|root|根标签)|unexpected end of (?:input|file)|expected.*but got|malformed|syntax error|parse error/i,
    `⚠️ 检测到源文件结构不完整或存在语法错误（与具体语言/框架无关），编译/解析会直接失败。
根因几乎总是 file-write 只写了内部代码，漏了语言或框架需要的外层结构（根标签、包裹层、导入导出、成对的分隔符）。
1. 用 file-read 读取文件，看第一行是否已经是内部代码；
2. 用 file-write 重写整个文件，外层结构完整、成对；或用 replace-in-file 只改有问题的部分；
3. 不要只写内部代码；
4. 重写前不要用 file-delete 删除文件：file-write 会直接覆盖，删除不可逆。`,
  ],
]

const changeApproach = `⚠️ 工具连续调用失败。请尝试以下方法：
- 换一种做法，不要重复同一条命令
- npm 项目也可以试 pnpm install
- 用 npx vite 或框架自己的 npx 命令启动开发服务器
- 用 file-list 查看项目结构，确认文件在哪里`

const tryOtherwise = '⚠️ 工具执行出错。请检查错误信息，尝试不同参数或方法。避免重复执行同一失败命令。'
