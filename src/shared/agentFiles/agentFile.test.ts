import { expect, it } from 'vitest'
import { parseVesk, validateAgentFileText } from './agentFile'
import { parseVeskFile, yamlPartOf } from './agentFileText'

it.each([
  ['---\nname: a\n---', 'name: a', ''],
  ['\uFEFF---\r\nname: a\r\n---\r\n\r\n正文\r\n', 'name: a', '正文\r\n'],
  ['---\nname: a\n--- x\n', 'name: a', ' x\n'],
  ['---\n\n---\n', '', ''],
  ['---\n---\n', null, '---\n---\n'],
  ['name: a', null, 'name: a'],
])('splits %j', (text, frontmatter, body) => {
  expect(parseVeskFile(text)).toEqual({ frontmatter, body })
})

it.each([
  ['name: a', undefined, [[1, '缺少 frontmatter 块']]],
  ['---\n\n---\n', 'frontmatter 必须是 YAML 对象', [[1, 'frontmatter 必须是']]],
  [
    '---\n- a\n- b\n---\n',
    '未知字段: 0, 1',
    [
      [1, '未知字段: 0, 1'],
      [1, '缺少必填字段 name'],
    ],
  ],
  ['---\nname: " "\n---\n', '缺少必填字段 name', [[1, '缺少必填字段 name']]],
  ['---\nname: a\nstatus: b\n---\n', undefined, [[1, '未知字段: status']]],
  ['---\nname: a\nfoo: 1\nbar: 2\n---\n', '未知字段: foo, bar', [[1, '未知字段: foo, bar']]],
  ['---\nname: a\ntags: []\nname: b\n---\n', 'YAML 语法错误', [[4, 'YAML 语法错误']]],
  ['---\nname: a\nicon: *x\n---\n', 'YAML 语法错误', [[1, 'YAML 语法错误']]],
  [
    'name: a\nname: b',
    'YAML 语法错误',
    [
      [1, '缺少 frontmatter 块'],
      [2, 'YAML 语法错误'],
    ],
  ],
])('checks %j', (text, error, problems) => {
  const read = parseVesk(text)
  if (error) expect(read).toMatchObject({ success: false, error: expect.stringContaining(error) })
  else expect(read).toMatchObject({ success: true, fields: { name: 'a' } })
  const found = validateAgentFileText(text)
  expect(found).toHaveLength(problems.length)
  problems.forEach(([line, message], index) =>
    expect(found[index]).toEqual({ line, message: expect.stringContaining(String(message)) }),
  )
})

it('takes only the settings of an agent file as YAML', () => {
  const text = '\uFEFF---\r\nname: a\r\n---\r\n注意: 这里: x'
  expect(yamlPartOf('/a.vesk', text)).toBe('---\nname: a\n')
  expect(yamlPartOf('/a.yaml', text)).toBe(text)
})
