import { expect, it } from 'vitest'
import { readNumberFormat } from './readNumberFormat'

it.each([
  ['#,##0.00', '#,##0.00'],
  ['$#,##0.00;[Red]-$#,##0.00', '$#,##0.00;[Red]-$#,##0.00'],
  ['_(* #,##0_)', '_(* #,##0_)'],
  ['0.00 USD', '0.00 "USD"'],
  ['0.00"元', '0.00"元"'],
  ['yyyy年m月d日', 'yyyy"年"m"月"d"日"'],
  ['h:mm AM/PM', 'h:mm AM/PM'],
  ['currency', '¥#,##0.00'],
  ['0;0;0;0;0', undefined],
  ['', undefined],
])('reads the format %j', (given, format) => {
  expect(readNumberFormat(given)).toBe(format)
})
