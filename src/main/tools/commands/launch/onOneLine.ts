/**
 * Joins the lines of a command for `cmd`, which would run the first one and ignore the others without an error. Throws
 * if a line ends inside quotes, because `cmd` can't pass on such a text, and if it reads a variable that an earlier one
 * sets, because `cmd` inserts all values of a line before it runs the first command.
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
  const variables = new Set<string>()
  for (const line of lines) {
    const names = Array.from(line.matchAll(/%(\w+)%/g), ([, name = '']) => name)
    const early = names.find((name) => variables.has(name.toLowerCase()))
    if (early)
      throw new Error(
        `cmd 读不到同一条命令里刚设置的变量 ${early}。请直接写出它的值，或把这些行写进 .bat 文件，再运行这个文件。`,
      )
    variables.add(/^set\s+(?:\/\w\s+)?"?(\w+)=/i.exec(line)?.[1]?.toLowerCase() ?? '')
  }
  // No space before "&", because it would become part of a variable's value.
  const lineEnd = /([(&|])?\n(?=([)&|])?)/g
  return lines.join('\n').replace(lineEnd, (_, open = '', close = '') => open + (open || close ? ' ' : '& '))
}
