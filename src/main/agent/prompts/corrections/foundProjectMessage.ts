import { isMetaOrLogDir } from '../../../workspace/locate/isMetaOrLogDir'

interface FoundProject {
  root: string
  workspacePath: string
  /** Where the work was before. */
  currentCwd: string
}

/** Tells the model that its work has moved into the real project. */
export function foundProjectMessage({ root, workspacePath, currentCwd }: FoundProject): string {
  const isLost = isMetaOrLogDir(workspacePath) || isMetaOrLogDir(currentCwd)
  const reason = isLost
    ? `⚠️ 系统检测到你当前所在目录是日志/元数据目录（工作区 ${workspacePath}，CWD ${currentCwd}），这不是项目本身。
npm 报错里提到的 \`package.json\` 一定位于命令真正运行的目录。真实项目根已确认为：`
    : `⚠️ 你要访问的路径在工作区 ${workspacePath} 之外。真实项目根已确认为：`
  return `${reason}
\`\`\`
${root}
\`\`\`
工作目录和文件操作目录都已切换到这里，它也已加入允许访问的目录。
请直接在 ${root} 里工作（file-read、file-write、replace-in-file、shell-exec 都从这里开始），不要再回到 \`.npm/_logs\` 之类的日志目录里找文件。`
}
