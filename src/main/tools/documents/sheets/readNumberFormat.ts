/** Names that models use instead of a format code. */
const namedFormats: Record<string, string> = {
  general: 'General',
  text: '@',
  number: '#,##0.00',
  integer: '#,##0',
  currency: '¥#,##0.00',
  percent: '0.00%',
  percentage: '0.00%',
  date: 'yyyy-mm-dd',
  datetime: 'yyyy-mm-dd hh:mm',
  time: 'hh:mm:ss',
}

const code =
  /^(?:"[^"]*"|\\.|[_*].|\[(?:[hms]+|Black|Blue|Cyan|Green|Magenta|Red|White|Yellow|Color\d+|[<>=]{1,2}-?[\d.]+|DBNum\d|\$[^\]]*)\]|General|AM\/PM|A\/P|E[-+]|[0#?.,%/;@\s+\-():$¥€£])/i
const word = /^(?:[a-z]+|[^ -~¥€£\s]+)/i

/** Returns the format code with its text parts quoted, because Excel repairs files with invalid format codes. */
export function readNumberFormat(given: string): string | undefined {
  const name = given.trim().toLowerCase()
  let rest = Object.hasOwn(namedFormats, name) ? namedFormats[name]! : given
  const isDate = !/[0#?]/.test(rest.replace(/"[^"]*"|s\.0+/gi, ''))
  let format = ''
  while (rest) {
    const [part, isCode] = nextPart(rest)
    const isPlain = isCode || (isDate && /^(?:[ymdhs]+|a{3,4})$/i.test(part))
    if (isPlain) format += part
    else if (word.test(part)) format += `"${part}"`
    rest = rest.slice(part.length)
  }
  const isUsable = format.trim() !== '' && format.length <= 255 && format.split(';').length <= 4
  return isUsable ? format : undefined
}

function nextPart(format: string): [part: string, isCode: boolean] {
  const known = code.exec(format)?.[0]
  return known ? [known, true] : [word.exec(format)?.[0] ?? format.charAt(0), false]
}
