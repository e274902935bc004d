import { expect, test } from 'vitest'
import { parseSkillMd } from './parseSkillMd'

const described = (...lines: string[]) => ['---', 'name: pdf', ...lines, '---', '', '# Guide', ''].join('\n')

test.each<[string, string, object]>([
  ['plain text', '# Guide\n', { name: 'tools', slug: 'tools', description: '', instructions: '# Guide\n' }],
  ['nothing between the lines', '---\n---\n# Guide', { name: 'tools', instructions: '---\n---\n# Guide' }],
  ['no end', '---\nname: pdf\n---', { name: 'tools', instructions: '---\nname: pdf\n---' }],
  [
    'all that counts',
    described('slug: p', 'version: 1.2'),
    { slug: 'p', version: '1.2', instructions: '# Guide' },
  ],
  [
    'line ends of Windows',
    described('description: reads').replaceAll('\n', '\r\n'),
    { description: 'reads' },
  ],
  ['a colon in a text', described('description: Use this: always'), { description: 'Use this: always' }],
  ['a list as its name', '---\nname: [pdf\n---\n', { name: 'tools' }],
  ['quotes around a text', described(`description: "Use: 'a'"`), { description: "Use: 'a'" }],
  [
    'a quote at its end',
    described('description: When asked to "read"'),
    { description: 'When asked to "read"' },
  ],
  ['several lines', described('description: one', '  two', '  three'), { description: 'one two three' }],
  ['a comment among the keys', described('description: one', '# ours'), { description: 'one' }],
  ['a folded text', described('description: >-', '  one', '  two'), { description: 'one two' }],
  [
    'a text below its key',
    described('description:', '  one', '  two'),
    { name: 'pdf', description: 'one two' },
  ],
  [
    'keys of others',
    described('description: reads', 'allowed-tools: Read', 'metadata:', '  author: me'),
    { name: 'pdf', slug: 'tools', description: 'reads' },
  ],
])('parses a skill with %s', (_, text, skill) => {
  expect(parseSkillMd(text, 'tools')).toMatchObject({ ...skill, raw: text })
})
