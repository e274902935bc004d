/*
 * Plays two scripted goals as one conversation in the real program and counts the characters of
 * the resulting requests. Each request is flattened to text and compared with the one before it.
 * The common beginning counts as cacheable, the rest as new. The total and the share of new text
 * each have a limit.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type ModelRequest, ModelService, type Turn } from '../modelService'
import { Program } from '../program'
import { register } from '../user'
import { report } from './figures'

/**
 * The title occurs once in the title element, which the second goal's replacement targets, and 100
 * times in paragraphs.
 */
const page = (title: string) => `<!doctype html>\n<title>${title}</title>\n${`<p>${title}</p>\n`.repeat(100)}`
const call = (text: string, name: string, args: Record<string, unknown>): Turn => ({
  text,
  calls: [{ name, args }],
})

/** Two goals: create a small web page, and change it. */
const goals: [string, Turn[]][] = [
  [
    '做一个茶馆的网页',
    [
      call('写网页。', 'file-write', { path: 'index.html', content: page('茶馆') }),
      call('网页在 index.html。', 'task_complete', {}),
    ],
  ],
  [
    '标题改成书屋',
    [
      call('改标题。', 'replace-in-file', {
        filePath: 'index.html',
        oldString: '<title>茶馆</title>',
        newString: '<title>书屋</title>',
      }),
      call('改好了。', 'task_complete', {}),
    ],
  ],
]

/** Measures how much a task with a follow-up sends to the model service, and how much of that can't be cached there. */
export async function measureRequests(): Promise<boolean> {
  const model = await ModelService.start()
  const program = await Program.start()
  try {
    await register(program.page)
    const workspacePath = join(program.home, 'project')
    mkdirSync(workspacePath)
    // Collected over both goals, so that the follow-up's first request is compared with the last
    // one of the first goal.
    const requests: string[] = []
    // Empty for the first goal. Later the assistant's entry has no text and refers to its task by
    // taskId alone.
    const earlierMessages: object[] = []
    for (const [at, [goal, turns]] of goals.entries()) {
      model.play(turns)
      const taskId = `turn-${at}`
      const context = { conversationId: 'bench', workspacePath, earlierMessages }
      const connection = { provider: 'custom', model: 'scripted', apiKey: 'none', baseUrl: model.baseUrl }
      const answer = await program.page.evaluate(
        (request) => hostApi.agent.execute(request as Parameters<typeof hostApi.agent.execute>[0]),
        { taskId, goal, mode: 'craft', context, ...connection },
      )
      if (!answer.success || !answer.data.success) throw new Error(JSON.stringify(answer))
      requests.push(...model.asked.map(textOf))
      earlierMessages.push(
        { id: `u${at}`, role: 'user', content: goal },
        { id: `a${at}`, role: 'assistant', content: '', taskId },
      )
    }
    const sent = requests.reduce((sum, { length }) => sum + length, 0)
    // The first request has no predecessor and counts as new. If requests of 1000 and 1500
    // characters share the first 1000, then 2500 are sent and 1000 repeated, so 60% are new.
    const repeated = requests.reduce((sum, text, at) => sum + commonLength(requests[at - 1] ?? '', text), 0)
    console.log(`  ${requests.length} 次请求`)
    const checks = [
      report('一个小网页和一次修改，发送的字符', sent, 80_000, '个'),
      report('其中服务不可能已缓存的', (100 * (sent - repeated)) / sent, 40, '%'),
    ]
    return checks.every(Boolean)
  } finally {
    await program.discard()
    await model.stop()
  }
}

/** Returns a request's text in the order in which services process it. */
const textOf = ({ body: { tools = [], messages } }: ModelRequest): string =>
  [...tools, ...messages].map((part) => JSON.stringify(part)).join('\n')

/**
 * Stops at the first difference, even if later parts are equal again. If text is the shorter one,
 * text[at] becomes undefined at its end, which also stops the loop.
 */
function commonLength(before: string, text: string): number {
  let at = 0
  while (at < before.length && before[at] === text[at]) at++
  return at
}
