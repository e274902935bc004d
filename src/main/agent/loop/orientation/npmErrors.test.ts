import { expect, test } from 'vitest'
import type { LLMMessage } from '../../../models/request/types'
import { collectNpmErrorContext, findLatestJsonParseError } from './npmErrors'

const said = (role: LLMMessage['role'], content: LLMMessage['content']): LLMMessage => ({ role, content })
const broken = (position: number) =>
  `npm error code EJSONPARSE\nnpm error JSON.parse Invalid package.json: JSONParseError: Unexpected token "}" at position ${position}`

test('the errors that the user quotes are collected, each once', () => {
  const goal = `安装失败：${broken(3)}`
  const messages = [
    said('system', '.npm/_logs'),
    said('user', goal),
    said('assistant', broken(4)),
    said('tool', broken(5)),
    said('user', [{ type: 'text', text: broken(6) }]),
    said('user', '继续'),
  ]
  expect(collectNpmErrorContext(messages, goal)).toBe(`${goal}\n${broken(6)}`)
  expect(collectNpmErrorContext([said('user', '你好')], '你好')).toBeUndefined()
})

test('the newest error that names a place in a JSON file is found', () => {
  const messages = [said('user', broken(1)), said('tool', broken(2)), said('tool', 'JSON.parse(text) 失败')]
  expect(findLatestJsonParseError(messages)?.info).toMatchObject({ position: 2, kind: 'syntax' })
  expect(findLatestJsonParseError(messages.slice(2))).toBeUndefined()
})
