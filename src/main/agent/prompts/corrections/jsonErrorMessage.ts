import type { JsonParseErrorInfo } from '../../../tools/files/extractJsonParseError'

/**
 * Tells the model which JSON file can't be parsed. Includes a command that prints the faulty place, because control
 * characters are invisible.
 */
export function jsonErrorMessage({ kind, position }: JsonParseErrorInfo, path: string): string {
  const place = position === undefined ? '' : `，出错位置在第 ${position} 个字符附近`
  const cause = kind === 'control-char' ? '：字符串里有没有转义的控制字符' : ''
  return `${path} 不是有效的 JSON${place}${cause}。下面的命令显示所在的行和看不见的字符：
${locatingCommand(path, position ?? 0)}`
}

/**
 * Returns a shell command that prints the text around `position`. The path comes from an error message, so it is
 * escaped for the script and the shell.
 */
export function locatingCommand(path: string, position: number): string {
  const name = path.replace(/[^\p{L}\p{N}/:._ -]/gu, escapeCharacter)
  const script = [
    `const t=require(\`fs\`).readFileSync(\`${name}\`,\`utf8\`),p=${position},s=Math.max(0,p-40),c=t.slice(s,p+60)`,
    'console.log(`约第`,t.slice(0,p).split(`\\n`).length,`行`)',
    'console.log(`上下文:`,JSON.stringify(c))',
    'c.split(``).forEach((x,i)=>{const n=x.charCodeAt(0);if(n<32&&![9,10,13].includes(n))console.log(`=> 控制字符 ASCII`,n,`位于偏移`,s+i)})',
  ].join(';')
  const quote = process.platform === 'win32' ? '"' : "'"
  return `node -e ${quote}${script}${quote}`
}

function escapeCharacter(character: string): string {
  const codes = Array.from({ length: character.length }, (_, at) => character.charCodeAt(at))
  return codes.map((code) => `\\u${code.toString(16).padStart(4, '0')}`).join('')
}
