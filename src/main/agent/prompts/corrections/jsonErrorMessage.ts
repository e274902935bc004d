import type { JsonParseErrorInfo } from '../../../tools/files/extractJsonParseError'

/** Says where a JSON file can't be parsed, with a command that shows the place. */
export function jsonErrorMessage(
  { file, kind, position }: JsonParseErrorInfo,
  { root, target }: { root: string; target: string },
): string {
  const place = position === undefined ? '报错位置附近' : `position ${position} 字节附近`
  const cause =
    kind === 'control-char'
      ? '该位置通常是字符串值里混入了未转义的控制字符（真实换行 / 回车 / Tab），需转义为 \\n / \\r / \\t 或改用合法 JSON 字符串写法'
      : '请按 position 定位并修正该位置的 JSON 语法问题'
  return `⚠️ 检测到 ${file} 的 JSON 解析错误（类型 ${kind}${position === undefined ? '' : `，position ${position}`}）。
真实项目根为 ${root}，请读取 ${target}，定位到 ${place}（${cause}）。
该处的控制字符肉眼不可见，可用下列命令精确定位（行号 + 问题字符的 ASCII 码）：
⚠️ 严禁读取 .npm/_logs 目录下的任何文件（含 package.json.orig / package.json.bak / debug-0.log）——那只是 npm 调试日志目录里的副本，不是项目文件。项目自身的 package.json 与备份都在真实项目根 ${root} 下；要修复就直接读/改 ${target}。
${locatingCommand(target, position ?? 0)}`
}

/** The path comes from an error text: nothing in it may end a string of the script, nor the shell's. */
export function locatingCommand(path: string, position: number): string {
  const name = path.replace(/[^\p{L}\p{N}/:._ -]/gu, escaped)
  const script = [
    `const t=require(\`fs\`).readFileSync(\`${name}\`,\`utf8\`),p=${position},s=Math.max(0,p-40),c=t.slice(s,p+60)`,
    'console.log(`约第`,t.slice(0,p).split(`\\n`).length,`行`)',
    'console.log(`上下文:`,JSON.stringify(c))',
    'c.split(``).forEach((x,i)=>{const n=x.charCodeAt(0);if(n<32&&![9,10,13].includes(n))console.log(`=> 控制字符 ASCII`,n,`位于偏移`,s+i)})',
  ].join(';')
  const quote = process.platform === 'win32' ? '"' : "'"
  return `node -e ${quote}${script}${quote}`
}

function escaped(character: string): string {
  const codes = Array.from({ length: character.length }, (_, at) => character.charCodeAt(at))
  return codes.map((code) => `\\u${code.toString(16).padStart(4, '0')}`).join('')
}
