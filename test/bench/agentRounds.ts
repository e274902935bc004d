import { subscribe } from 'node:diagnostics_channel'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { ModelService, type Turn } from '../modelService'
import { Program } from '../program'
import { register } from '../user'
import { median, report } from './figures'

const rounds = 80
const compared = 20

interface AgentRounds {
  /** The program's own time for a round, without the model and the tools: for the first rounds and the last ones. */
  firstRoundsMs: number
  lastRoundsMs: number
  /** The time until an answer's first piece has got from the main process to the page. */
  firstPieceMs: number
}

export async function measureAgentRounds(): Promise<boolean> {
  const { firstRoundsMs, lastRoundsMs, firstPieceMs } = await runAgentRounds()
  const checks = [
    report(`每轮自身用时，前 ${compared} 轮`, firstRoundsMs, 20, 'ms'),
    report(`每轮自身用时，后 ${compared} 轮`, lastRoundsMs, 20, 'ms'),
    report('首段文字到达页面', firstPieceMs, 50, 'ms'),
  ]
  return checks.every(Boolean)
}

/** Runs a task with many scripted rounds and file tools in the real program. */
async function runAgentRounds(): Promise<AgentRounds> {
  const model = await ModelService.start()
  const program = await Program.start()
  try {
    await register(program.page)
    const folder = join(program.home, 'project')
    mkdirSync(folder)
    model.play((_asked, round) => turnOf(round))
    const traffic = watchRequests()
    const { toolMs, firstPieceMs } = await runTask(program.page, model.baseUrl, folder)
    // The time between an answer and the next request consists of the round's tools and the program's own work.
    const ownMs = toolMs.map(
      (tools, at) => (traffic.begun[at + 1] ?? NaN) - (traffic.ended[at] ?? NaN) - tools,
    )
    return {
      firstRoundsMs: median(ownMs.slice(0, compared)),
      lastRoundsMs: median(ownMs.slice(-compared)),
      firstPieceMs: median(firstPieceMs),
    }
  } finally {
    await program.discard()
    await model.stop()
  }
}

/** Writes a file in one round and reads it in the next one. Like a real model, it waits before it answers. */
function turnOf(round: number): Turn {
  const wait = 50
  if (round === rounds - 1)
    return { wait, text: '全部写好了。', calls: [{ name: 'task_complete', args: {} }] }
  const path = `page-${Math.floor(round / 2)}.html`
  const content = `<p>第 ${round} 轮</p>\n`.repeat(100)
  const call =
    round % 2 === 0 ? { name: 'file-write', args: { path, content } } : { name: 'file-read', args: { path } }
  return { wait, text: `第 ${round + 1} 步`, calls: [call] }
}

/** Records when each request to the model service began and when its answer was sent. */
function watchRequests() {
  const begun: number[] = []
  const ended: number[] = []
  subscribe('http.server.request.start', () => begun.push(performance.now()))
  subscribe('http.server.response.finish', () => ended.push(performance.now()))
  return { begun, ended }
}

/** Runs the task. Returns the duration of each tool call, and the delay of each answer's first piece. */
function runTask(page: Page, baseUrl: string, workspacePath: string) {
  return page.evaluate(
    async (baseUrl, workspacePath) => {
      const firstPieces = new Map<string | undefined, number>()
      let toolMs: number[] = []
      hostApi.agent.onEvent(({ type, data }) => {
        if (type === 'stream' && data.metadata.isStreaming && !firstPieces.has(data.metadata.streamGroupId))
          firstPieces.set(data.metadata.streamGroupId, Date.now() - data.timestamp)
        if (type === 'complete') toolMs = data.toolExecutions.slice(0, -1).map(({ duration }) => duration)
      })
      const answer = await hostApi.agent.execute({
        taskId: 'rounds',
        goal: '写 40 个网页',
        provider: 'custom',
        model: 'scripted',
        apiKey: 'none',
        baseUrl,
        mode: 'craft',
        context: { conversationId: 'rounds', workspacePath },
      })
      if (!answer.success || !answer.data.success) throw new Error(JSON.stringify(answer))
      return { toolMs, firstPieceMs: [...firstPieces.values()] }
    },
    baseUrl,
    workspacePath,
  )
}
