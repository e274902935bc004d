/*
 * Tests how an answer of the model becomes a classification, without calling a real model. Most
 * tests pass a made-up answer straight to the parser; the last two run AdaptiveClassifier with a
 * fake provider to check the request and what happens on failure. The helpers for complexity and
 * document sub-types are also tested directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ChatOptions, LLMMessage, LLMProvider } from '../../models/request/types'
import { AdaptiveClassifier } from './AdaptiveClassifier'
import { estimateComplexityLevel } from './estimateComplexityLevel'
import { detectDocSubType } from './detectDocSubType'
import { parseClassificationResponse } from './parseClassification'

const history = [{ goal: '写旅行计划', files: [{ name: '计划.docx', type: 'docx' }] }]
/**
 * Strings go in as they are, to test text around the JSON; other values are serialized first.
 */
const parse = (answer: unknown, goal = '写一份文档', earlier = history) =>
  parseClassificationResponse(typeof answer === 'string' ? answer : JSON.stringify(answer), goal, earlier)

afterEach(() => vi.restoreAllMocks())

// Each text has braces outside the wanted object, so taking everything from the first { to the
// last } would fail.
test.each([
  ['a fence between prose', '分析如下 {见下}：\n```json\n{"category": "code-task"}\n```\n以上。'],
  ['a closing remark with a brace', '{"category": "code-task", "x": "}"} 完成 :}'],
  [
    'reasoning with braces before it',
    '<think>{"category": "qa"} 还是 {code}？</THINK>\n{"category": "code-task"}',
  ],
])('reads %s', (_name, answer) => {
  expect(parse(answer).category).toBe('code-task')
})

// Numbers are rounded and limited to 1 to 5, also when given as a string. With 0 or no level, the
// goal decides: 30 characters give 2.
test.each<[unknown, string, number]>([
  [4.6, '', 5],
  [9, '', 5],
  [-2, '', 1],
  ['2', '', 2],
  [0, '整理合同', 3],
  [undefined, '字'.repeat(30), 2],
])('level %s of "%s" becomes %i', (level, goal, expected) => {
  expect(parse({ complexity: { level } }, goal).complexity.level).toBe(expected)
})

test('length and weighty words make a goal complex', () => {
  const levels = (word: string, lengths: number[]) =>
    lengths.map((length) => estimateComplexityLevel(word.padEnd(length, '字')))
  // The lengths lie on both sides of a threshold: one more character lifts 99 to 100 and the level
  // from 3 to 4.
  expect(levels('论文', [99, 100, 300])).toEqual([3, 4, 5])
  expect(levels('报告', [49, 50, 150])).toEqual([2, 3, 4])
  expect(levels('', [19, 20, 50, 150, 500])).toEqual([1, 2, 3, 4, 5])
})

// A blank type falls back on the format, and an unknown type becomes general. The quality review
// appears at level 4 but not at 1 or 2.
test.each([
  [{ type: '', format: 'pptx' }, 1, 'slides', ['architecture', 'content', 'format', 'file-gen']],
  [{ type: '清单' }, 4, 'list', ['requirements', 'content', 'quality-review', 'format', 'file-gen']],
  [{ type: '博客' }, 2, 'general', ['requirements', 'content', 'format', 'file-gen']],
])('a document %o of level %i goes through its stages', (docParams, level, docSubType, stages) => {
  // The 9 steps claimed by the answer must give way to the number of stages, which is 4 or 5 here.
  const result = parse({ category: 'doc-gen', docParams, complexity: { level, estimatedPipelineSteps: 9 } })
  expect(result).toMatchObject({
    docSubType,
    pipeline: { stages },
    complexity: { estimatedPipelineSteps: stages.length },
  })
})

test('the earlier row of sub-types wins', () => {
  // The type mentions both a meeting and a summary, so the result depends on the order of the
  // rows.
  expect(detectDocSubType('会议总结', 'docx')).toBe('meeting-minutes')
  expect(detectDocSubType('CV', '')).toBe('resume')
})

test('other tasks keep nothing of a document, and unknown values count for nothing', () => {
  const docParams = { type: '论文', format: 'docx', isOutline: true }
  expect(
    parse({ category: 'code-task', confidence: 1.7, docParams, complexity: { level: 3 } }),
  ).toMatchObject({
    confidence: 1,
    docParams: { type: '', isOutline: false },
    docSubType: 'general',
    complexity: { estimatedPipelineSteps: 0, estimatedTimeMs: 0 },
  })
  // The category is read regardless of case, and a confidence outside 0 to 1 moves to the nearest
  // limit. One that isn't a number becomes 0.5.
  expect(parse({ category: 'QA', confidence: -0.2 })).toMatchObject({ category: 'qa', confidence: 0 })
  expect(parse({ confidence: '很高' }).confidence).toBe(0.5)
})

test('only a conversation with earlier tasks can be gone on with', () => {
  const modification = {
    type: 'chapter',
    description: '改第二章',
    needsPreviousFile: true,
    suggestedColumns: ['a', 1],
  }
  const answer = { category: 'doc-gen', modification, relatedToPrevious: true }
  expect(parse(answer)).toMatchObject({
    relatedToPrevious: true,
    modification: { type: 'chapter', needsPreviousFile: true, suggestedColumns: ['a'] },
  })
  // Without history the same answer loses its link to a previous file, but the description is
  // kept.
  expect(parse(answer, '改', [])).toMatchObject({
    relatedToPrevious: false,
    modification: { type: 'none', needsPreviousFile: false, description: '改第二章' },
  })
})

/**
 * The cast is enough because the classifier uses no other method of the provider than chat.
 */
function providerThat(chat: (messages: LLMMessage[], options?: ChatOptions) => Promise<string>): LLMProvider {
  return {
    chat: async (messages: LLMMessage[], options?: ChatOptions) => ({
      content: await chat(messages, options),
    }),
  } as unknown as LLMProvider
}

test('the model is asked once, with the goal and what came before', async () => {
  const chat = vi.fn(async () => '{"category": "tool-task", "confidence": 0.8}')
  const result = await new AdaptiveClassifier(providerThat(chat)).classify('把景点写详细些', history)
  expect(result).toMatchObject({ category: 'tool-task', confidence: 0.8 })
  // The options also carry onRetryWait as undefined, which this comparison treats as absent.
  expect(chat).toHaveBeenCalledExactlyOnceWith(
    [
      {
        role: 'system',
        content: expect.stringContaining('[对话1] 用户: 写旅行计划 | 已生成: 计划.docx(docx)'),
      },
      { role: 'user', content: '把景点写详细些' },
    ],
    { temperature: 0.1, maxTokens: 2048, enableDeepThink: false },
  )
})

test('a goal that cannot be classified is a question', async () => {
  const logged = [vi.spyOn(console, 'error'), vi.spyOn(console, 'warn')]
  for (const log of logged) log.mockImplementation(() => undefined)
  const failing = new AdaptiveClassifier(providerThat(() => Promise.reject(new Error('offline'))))
  const silent = new AdaptiveClassifier(providerThat(async () => ''))
  // The rejected request ends in the catch of classify, while the empty answer is handled by the
  // parser; both must give the same result.
  for (const classifier of [failing, silent])
    expect(await classifier.classify('写报告')).toMatchObject({
      category: 'qa',
      confidence: 0.95,
      complexity: { level: 1 },
    })
  // Each way leaves one entry: an error for the failed request and a warning for the empty answer.
  for (const log of logged) expect(log).toHaveBeenCalledOnce()
})
