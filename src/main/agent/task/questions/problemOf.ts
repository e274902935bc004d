import { maskSecrets } from '../../../base/program/maskSecrets'

interface Problem {
  summary: string
  /** Suggested replies to the agent. */
  suggestions: string[]
}

const kinds: { sign: RegExp; summary: string; suggestions: string[] }[] = [
  {
    sign: /API error 40[13]|invalid api key|unauthorized/i,
    summary: '模型服务拒绝了密钥',
    suggestions: ['我已更新 API Key，请重试'],
  },
  {
    sign: /cannot find (?:module|package)|module not found|no module named|ModuleNotFoundError/i,
    summary: '缺少依赖',
    suggestions: ['先安装缺少的依赖再继续', '换一个不需要这个依赖的做法'],
  },
  {
    sign: /command not found|不是内部或外部命令|\bspawn \S+ ENOENT/i,
    summary: '找不到要运行的程序',
    suggestions: ['先安装这个程序', '换一个已安装的程序来完成'],
  },
  {
    sign: /EACCES|EPERM|permission denied|权限/i,
    summary: '没有权限',
    suggestions: ['换一个有权限的目录', '不要使用管理员权限，换一种做法'],
  },
  {
    sign: /ENOENT|no such file|文件不存在|目录不存在/i,
    summary: '文件或目录不存在',
    suggestions: ['先搜索它的真实位置', '不存在就新建'],
  },
  {
    sign: /EADDRINUSE|address already in use|端口.{0,6}占用/i,
    summary: '端口已被占用',
    suggestions: ['换一个端口', '先停止占用这个端口的服务'],
  },
  {
    sign: /STREAM_TIMEOUT|ETIMEDOUT|timed? ?out|超时/i,
    summary: '等待超时',
    suggestions: ['再试一次', '拆成更小的步骤执行'],
  },
  {
    sign: /ECONNREFUSED|ENOTFOUND|ECONNRESET|fetch failed|network/i,
    summary: '网络连接失败',
    suggestions: ['网络已恢复，请重试', '改用不需要联网的做法'],
  },
  {
    sign: /syntax ?error|unexpected token|error TS\d+|编译失败|构建失败/i,
    summary: '代码有错误',
    suggestions: ['先修复报错指出的根因', '撤销上一步修改后重新实现'],
  },
]

const defaultSuggestions = ['换一种方法再试', '先说明卡在哪里，再继续']

/** Summarizes an error in a few words, followed by the first line of its message. */
export function problemOf(errorMessage: string): Problem {
  const line = maskSecrets(errorMessage.trim().split('\n')[0] ?? '').slice(0, 160)
  const kind = kinds.find(({ sign }) => sign.test(errorMessage))
  if (!kind) return { summary: line || '操作执行失败', suggestions: defaultSuggestions }
  return { summary: `${kind.summary}（${line}）`, suggestions: kind.suggestions }
}
