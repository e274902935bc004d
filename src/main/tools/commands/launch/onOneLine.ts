/**
 * Joins the lines of a command for `cmd`, which would run the first one and ignore the others without an error. Throws
 * if a line ends inside quotes, because `cmd` can't pass on such a text.
 */
export function onOneLine(command: string): string {
  if (!command.includes('\n')) return command
  const lines = command
    .replace(/\^\r?\n/g, '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line && !/^(?:::|rem(?:\s|$))/i.test(line))
  if (lines.slice(0, -1).some((line) => line.split('"').length % 2 === 0))
    throw new Error('cmd 的引号里不能换行。请把多行的脚本写进文件，再运行这个文件。')
  const lineEnd = /([(&|])?\n(?=([)&|])?)/g
  return lines.join('\n').replace(lineEnd, (_, open = '', close = '') => open + (open || close ? ' ' : ' & '))
}
