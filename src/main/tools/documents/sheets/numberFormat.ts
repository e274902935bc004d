/** Names that models give in place of a format code. */
const named: Record<string, string> = {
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

const part =
  /"[^"]*"|\\.|[_*].|\[(?:[hms]+|Black|Blue|Cyan|Green|Magenta|Red|White|Yellow|Color\d+|[<>=]{1,2}-?[\d.]+|DBNum\d|\$[^\]]*)\]|General|AM\/PM|A\/P|E[-+]|[ymdhs]+|[0#?.,%/;@\s+\-():$¥€£]|[^\s\d"\\\][_*0#?.,%/;@+\-():$¥€£]+|./gi

/** The format code with its words in quotes: Excel repairs a file with one that it can't read. */
export function readNumberFormat(code: string): string | undefined {
  const wanted = Object.hasOwn(named, code.trim().toLowerCase()) ? named[code.trim().toLowerCase()]! : code
  const parts = wanted.match(part) ?? []
  const isDate = !parts.some((text) => /^[0#?]$/.test(text) && !/s\.0/i.test(wanted))
  const format = parts.map((text) => soundPart(text, isDate)).join('')
  const isUsable = format.trim() !== '' && format.length <= 255 && format.split(';').length <= 4
  return isUsable ? format : undefined
}

function soundPart(text: string, isDate: boolean): string {
  if (/^(?:"[^"]*"|\\.|[_*].|\[.*\]|General|AM\/PM|A\/P|E[-+]|[0#?.,%/;@\s+\-():$¥€£])$/is.test(text))
    return text
  if (/^[ymdhs]+$/i.test(text) && isDate) return text
  const word = text.replace(/["\\[\]_*]/g, '')
  return word && `"${word}"`
}
