/*
 * Exercises batches of tool calls from start to finish, with real file and shell tools working on
 * a temporary folder. The helper inLoop builds the tools, one call memory and one task, and hands
 * the test a run function. Each use of run is one batch, as if the model had answered once, and
 * the working directory and the knowledge of read files carry over to the next batch through the
 * shared memory. Tests then compare the answers for the model, the statuses and change events, the
 * records and the files on disk. Those about skips, timeouts and stops start real sleep processes
 * and look for them with pgrep.
 */
import { spawnSync } from 'node:child_process'
import { cp, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import JSZip from 'jszip'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { AgentEvent } from '../../../shared/agent/events'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { BaseTool, NO_EFFECTS } from '../../tools/registry/BaseTool'
import type { ToolArgs, ToolResult } from '../../tools/registry/types'
import { registerFileTools } from '../../tools/files/registerFileTools'
import { DevServers } from '../../tools/commands/devServers/DevServers'
import { ShellExecutionTool } from '../../tools/commands/ShellExecutionTool'
import { ImageGenerationTool } from '../../tools/media/ImageGenerationTool'
import { ToolRegistry } from '../../tools/registry/ToolRegistry'
import { initFileBackupService } from '../../workspace/history/FileBackupService'
import { runInTask, triggerStepAbort } from '../task/runningTasks'
import { scriptedProvider } from '../testAgent'
import { emptyState } from '../task/state/AgentState'
import type { Task } from '../task/Task'
import { generatedFilesOf } from '../outcome/generatedFilesOf'
import { missedChanges } from '../outcome/missedChanges'
import { executeToolCalls } from './executeToolCalls'
import { startCallMemory } from './CallMemory'

/**
 * Replaced before each test and deleted after it. Helpers must read it when they run, not at load
 * time, when it is still unset.
 */
let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvel-calls-'))
  initFileBackupService()
})
afterEach(() => rm(folder, { recursive: true }))

/**
 * Name and arguments of each call; inLoop adds the ids and turns the arguments into JSON, as a
 * model would send them.
 */
type Calls = [name: string, args: ToolArgs][]

/** A slow tool that only reads. */
class SlowLook extends BaseTool {
  readonly name = 'slow-look'
  readonly description = ''
  readonly securityLevel = 'low'
  readonly inputSchema = { type: 'object', properties: {} }
  /**
   * The number of executions in progress, and below it the highest number reached so far.
   */
  running = 0
  most = 0
  /**
   * Without declared effects, no call conflicts with another, so the limit on parallel calls is
   * what the counter measures.
   */
  override effects() {
    return NO_EFFECTS
  }
  async execute({ ms }: ToolArgs): Promise<ToolResult> {
    // The increment happens before the first await, so overlapping calls see each other: with
    // three already running, the fourth sets the maximum to 4.
    this.most = Math.max(this.most, ++this.running)
    await new Promise((resolve) => setTimeout(resolve, Number(ms)))
    this.running--
    return 'seen'
  }
}

/** Runs batches of calls as in one run of the tool loop. */
async function inLoop(
  work: (
    run: (...calls: Calls) => Promise<string[]>,
    task: Task,
    records: ToolExecutionRecord[],
  ) => Promise<void>,
  { llmProvider = scriptedProvider(), goal = '', shellTimeoutMs = 600_000, isTrusted = false } = {},
) {
  const registry = new ToolRegistry()
  // The callback runs each action at once instead of holding it back. The returned function has to
  // be called at the end, together with the cleanup of the servers.
  const close = registerFileTools(registry, (_reason, _path, action) => action())
  const servers = new DevServers()
  const slow = new SlowLook()
  registry.registerTool(slow)
  const output = { dir: folder, fallback: false, fallbackUsed: false }
  registry.registerTool(new ImageGenerationTool(async () => output, folder))
  // Overrides the time limit on this instance, so that a test can provoke a timeout within
  // seconds.
  registry.registerTool(Object.assign(new ShellExecutionTool(servers), { timeoutMs: shellTimeoutMs }))
  const events: AgentEvent[] = []
  const answered: string[] = []
  const pendingUpdates: Promise<void>[] = []
  const records: ToolExecutionRecord[] = []
  // Created once per loop, not per batch; otherwise a cd or a file read in one batch would be
  // forgotten in the next.
  const memory = await startCallMemory('')
  let batches = 0
  await runInTask({ taskId: 't' }, async (task) => {
    task.isTrusted = isTrusted
    task.stream.onEvent((event) => events.push(event))
    const run = async (...calls: Calls) => {
      // The answers of all batches go into one list. Remembering its length lets run return only
      // those of its own batch.
      const known = answered.length
      batches++
      // The records of previous batches are not passed on as earlier calls, so what a test sees
      // carried over doesn't come from there. Ids combine batch and position, such as 2-0, and
      // stay unique across batches.
      await executeToolCalls({
        task: { ...emptyState(), taskId: 't', workspacePath: folder, goal },
        memory,
        toolRegistry: registry,
        llmProvider,
        stream: task.stream,
        decisionMgr: undefined,
        signal: task.signal,
        pendingUpdates,
        earlierCalls: [],
        // Collects answers as they arrive. If a stop makes the batch throw, run returns nothing,
        // but the answers given until then can still be checked.
        onResult({ content }, record) {
          answered.push(String(content))
          if (record) records.push(record)
        },
        toolCalls: calls.map(([name, args], at) => ({
          id: `${batches}-${at}`,
          type: 'function',
          function: { name, arguments: JSON.stringify(args) },
        })),
      })
      return answered.slice(known)
    }
    await work(run, task, records)
    // Updates may still be under way when the last batch returns; the events below would be
    // counted too early without this.
    await Promise.all(pendingUpdates)
  }).finally(() => Promise.all([close(), servers.cleanupAllDevServers()]))
  // One status per tool_result event, in the order in which the events were sent.
  const statuses = events.flatMap(({ type, data }) =>
    type === 'step' && data.type === 'tool_result' ? [data.metadata.status] : [],
  )
  const changes = events.filter(({ type }) => type === 'file_change').length
  return { slow, statuses, changes, answered, records, memory }
}

const textOf = (path: string) => readFile(join(folder, path), 'utf8')

it('has the same result as running the calls one after another', async () => {
  await inLoop(async (run) => {
    await mkdir(join(folder, 'web'))
    // Each call depends on an earlier one: the read must see the edit, the command must copy the
    // edited file, and its final cd makes web the base for the last two paths. So c.txt lands in
    // web, and ../b.txt is the copy in the workspace.
    const answers = await run(
      ['file-write', { path: 'a.txt', content: 'one\n' }],
      ['replace-in-file', { filePath: 'a.txt', oldString: 'one', newString: 'two' }],
      ['file-read', { path: 'a.txt' }],
      ['shell-exec', { command: 'cat a.txt > b.txt; cd web' }],
      ['file-write', { path: 'c.txt', content: 'three' }],
      ['file-read', { path: '../b.txt' }],
    )
    expect(answers[2]).toContain('two')
    expect(answers[5]).toContain('two')
    expect(await textOf('web/c.txt')).toBe('three')
  })
})

// The first command must be stopped before it starts, while the second runs and ends with a
// nonzero exit code.
it('distinguishes a rejected command from a failed one', async () => {
  const { statuses } = await inLoop(async (run) => {
    await run(['shell-exec', { command: 'rm -rf /' }], ['shell-exec', { command: 'exit 3' }])
  })
  expect(statuses).toEqual(['rejected', 'error'])
})

/** The user has allowed everything that can be undone. */
const agreed = { isTrusted: true }

it('reverts an edit that breaks a file, and reports it', async () => {
  const { statuses, changes } = await inLoop(async (run) => {
    await writeFile(join(folder, 'a.json'), '{"a": [1]}')
    const [answer] = await run(['replace-in-file', { filePath: 'a.json', oldString: '[1]', newString: '[1' }])
    expect(answer).toContain('已自动回滚')
    expect(await textOf('a.json')).toBe('{"a": [1]}')
    // Two edits that are valid only together.
    await run(
      ['replace-in-file', { filePath: 'a.json', oldString: '[1]', newString: '{"b": [1]' }],
      ['replace-in-file', { filePath: 'a.json', oldString: '[1]}', newString: '[1]}}' }],
    )
    expect(await textOf('a.json')).toBe('{"a": {"b": [1]}}')
    // Alone, the first one breaks the file.
    const [, failed] = await run(
      ['replace-in-file', { filePath: 'a.json', oldString: '[1]', newString: '[1' }],
      ['replace-in-file', { filePath: 'a.json', oldString: 'missing', newString: ']' }],
    )
    expect(failed).toMatch(/未找到 oldString[^]*已自动回滚/)
    expect(await textOf('a.json')).toBe('{"a": {"b": [1]}}')
    await run(['file-delete', { path: 'a.json' }])
    expect((await filesIn(folder)).size).toBe(0)
  }, agreed)
  // In order: the broken edit, the valid pair, the first edit of the last pair, its failed
  // partner, and the deletion. The first edit of that last pair keeps its success status although
  // it is reverted afterwards; the error appears on its partner.
  expect(statuses).toEqual(['error', 'success', 'success', 'success', 'error', 'success'])
  expect(changes).toBe(3) // reverted edits aren't reported as changes
})

it('a reverted edit counts as a missed change', async () => {
  await inLoop(async (run, _task, records) => {
    await writeFile(join(folder, 'a.json'), '{"a": [1]}')
    const edit = (oldString: string, newString: string): Calls[0] => [
      'replace-in-file',
      { filePath: 'a.json', oldString, newString },
    ]
    await run(edit('[1]', '[1'))
    expect(missedChanges(records, folder)).toHaveLength(1)
    // By now three edits of a.json have come to nothing, one of them reverted only because its
    // partner failed. They still count as one missed change, since they concern the same file.
    await run(edit('[1]', '[1'), edit('missing', '] }'))
    expect(missedChanges(records, folder)).toHaveLength(1)
  })
})

it('never reads another file in place of a missing one', async () => {
  const work: Parameters<typeof inLoop>[0] = async (run) => {
    for (const name of ['a', 'b']) await mkdir(join(folder, 'packages', name), { recursive: true })
    await writeFile(join(folder, 'packages/a/config.json'), '{"port": 1}')
    const failing = 'echo "Error: bad port\\n  at load (packages/a/config.json:1:2)"; exit 1'
    // The first answer is left out because the command itself prints the word port, which the
    // checks below use to detect the content of the wrong file.
    const [, read, shown, list] = await run(
      ['shell-exec', { command: failing }],
      ['file-read', { path: 'packages/b/config.json' }],
      ['shell-exec', { command: 'cat ~/.npm/_logs/config.json packages/b/config.json' }],
      ['file-list', { path: 'package/a' }],
    )
    // The answer may name the file of the other package as related, but must end there, without
    // its content.
    expect(read).toMatch(/文件不存在：.*b\/config\.json\n相关文件：\npackages\/a\/config\.json$/)
    for (const answer of [read, shown]) expect(answer).not.toContain('port')
    expect(list).toMatch(/目录不存在：.*package\/a\n.* 里的目录：.*packages\//)
  }
  await inLoop(work, { goal: '修改 packages/b/config.json 的端口' })
})

it('resolves equal relative paths in two packages correctly, after a `cd` and with a running server', async () => {
  // Port 0 lets the system choose a free port, so the test can't collide with a running server.
  // The printed address is what the answer is expected to contain as url.
  const server = `require('http').createServer((_, answer) => answer.end('ok')).listen(0, '127.0.0.1', function () { console.log('http://localhost:' + this.address().port) })`
  const { records, memory, answered } = await inLoop(async (run) => {
    for (const name of ['web', 'server']) {
      await mkdir(join(folder, name, 'src'), { recursive: true })
      await writeFile(join(folder, name, 'src/config.js'), name)
      await writeFile(join(folder, name, 'package.json'), '{}')
    }
    await writeFile(join(folder, 'server/index.js'), server)
    // The command fails, yet its cd took effect, so the next batch starts in web.
    await run(['shell-exec', { command: 'cd web && exit 1' }])
    // From within web, src/config.js is web's own file, while web/src/About.vue must not become
    // web/web/src/About.vue: a path that starts with a package folder is meant from the workspace.
    await run(
      ['file-read', { path: 'src/config.js' }],
      ['file-write', { path: 'web/src/About.vue', content: 'about' }],
      ['file-write', { path: 'server/src/new.js', content: 'new' }],
    )
    // This command doesn't end by itself. The call has to return while the server goes on running,
    // and still move the working directory to server.
    await run(['shell-exec', { command: 'cd server && node index.js' }])
    await run(['file-write', { path: 'src/config.js', content: 'changed' }])
    await run(['file-read', { path: 'src/About.vue' }])
  })
  // Positions count across batches: 0 is the failed cd, 1 to 3 are the second batch, 4 is the
  // server, 5 the write and 6 the last read.
  expect(answered[1]).toContain('"content": "web"')
  expect(answered[4]).toMatch(/"url"[^]*后续命令和相对路径从 .*server 开始/)
  expect(answered.at(-1)).toMatch(/文件不存在[^]*web\/src\/About\.vue/)
  for (const [name, text] of Object.entries({
    'web/src/About.vue': 'about',
    'server/src/new.js': 'new',
    'web/src/config.js': 'web',
    'server/src/config.js': 'changed',
  }))
    expect(await textOf(name)).toBe(text)
  expect(memory.currentCwd).toBe(join(folder, 'server'))
  expect((await startCallMemory('', records)).currentCwd).toBe(join(folder, 'server')) // also in the task’s next run
})

it('creates a new folder in the working directory, even if the workspace has one with the same name', async () => {
  await inLoop(async (run) => {
    await mkdir(join(folder, 'src'))
    await writeFile(join(folder, 'src/main.js'), 'shop')
    // The folder admin has no src yet, while the workspace does. The write must create admin/src
    // rather than fall back on the existing src/main.js.
    await run(['shell-exec', { command: 'mkdir admin && cd admin' }])
    await run(['file-write', { path: 'src/main.js', content: 'admin' }])
  })
  expect(await textOf('src/main.js')).toBe('shop')
  expect(await textOf('admin/src/main.js')).toBe('admin')
})

it('records all images that a call has generated', async () => {
  const { records } = await inLoop(async (run) => {
    await run(['image-gen', { prompt: '猫', n: 2, engine: 'builtin' }])
  })
  // The first four characters are the prompt, the index and two underscores; the rest of the file
  // name is not checked.
  const images = generatedFilesOf(records).map(({ name, changeType }) => [name.slice(0, 4), changeType])
  expect(images).toEqual([
    ['猫_0_', 'added'],
    ['猫_1_', 'added'],
  ])
})

it('records the path outside the workspace for which a call was refused', async () => {
  const { records } = await inLoop(async (run) => {
    await run(
      ['file-write', { path: '/opt/other/a.txt', content: '' }],
      ['shell-exec', { command: 'cd /opt && ls' }],
      ['shell-exec', { command: 'mkdir -p /opt/app/src && cd /opt/app' }],
      ['shell-exec', { command: 'echo a > /opt/a.txt' }],
      ['shell-exec', { command: 'cd /opt/app && ls' }], // neither exists nor is created
      ['file-read', { path: '/opt/app/a.txt' }],
      ['file-read', { path: 'gone.txt' }],
    )
  })
  // One entry per call, in order. A command is recorded with a folder, ending in a slash, when it
  // enters or creates one, and with the file when it writes one. Reading outside the workspace or
  // a missing file inside it leaves no refused path.
  expect(records.map(({ refusedPath }) => refusedPath)).toEqual([
    '/opt/other/a.txt',
    '/opt/',
    '/opt/app/',
    '/opt/a.txt',
    undefined,
    undefined,
    undefined,
  ])
})

it('shows related files once along with a file that is longer than they are', async () => {
  const work: Parameters<typeof inLoop>[0] = async (run) => {
    await mkdir(join(folder, 'components'))
    const uses = `import { price } from './price.js'\n`
    await writeFile(join(folder, 'components/label.ts'), uses)
    // Twenty repetitions make about 1,280 characters, far more than price.ts, whereas label.ts is
    // a single line. The import names price.js, but the related file to be found is price.ts.
    await writeFile(join(folder, 'components/cart.ts'), `${uses}export const sum = price * 2\n`.repeat(20))
    await writeFile(join(folder, 'components/price.ts'), 'export const price = 7\n')
    const read = async (path: string) => (await run(['file-read', { path }]))[0]
    expect(await read('components/label.ts')).not.toContain('price = 7')
    expect(await read('components/cart.ts')).toMatch(/"content"[^]*"dependencyPreview"[^]*price = 7/)
    await writeFile(join(folder, 'components/price.ts'), 'export const price = 8 // a new one\n')
    // The preview was already given in an earlier batch, so it isn't repeated, even though
    // price.ts has changed in the meantime.
    expect(await read('components/cart.ts')).not.toContain('price = 8')
  }
  await inLoop(work, { goal: '修改价格' })
})

it('does not overwrite a file that the user has changed since the model read it', async () => {
  await inLoop(async (run) => {
    const write = (content: string) => run(['file-write', { path: 'a.txt', content }])
    await write('one\n')
    await writeFile(join(folder, 'a.txt'), 'one\nand a line of the user\n')
    // The file no longer matches what the model wrote, so the write is refused and the user's line
    // survives.
    expect(await write('two\n')).toEqual([expect.stringContaining('没有执行')])
    await run(['file-append', { path: 'a.txt', content: 'three\n' }]) // doesn't show the model the user's line
    expect(await write('two\n')).toEqual([expect.stringContaining('没有执行')])
    // Only a read shows the model the user's line; after it, the same kind of write goes through.
    await run(['file-read', { path: 'a.txt' }])
    await write('two\nand a line of the user\n')
    // With the file gone there is nothing of the user's to lose, so writing needs no new read.
    await rm(join(folder, 'a.txt'))
    await write('three\n')
  })
  expect(await textOf('a.txt')).toBe('three\n')
})

it('runs up to four reading calls in parallel', async () => {
  const { slow } = await inLoop(async (run) => {
    // The tool ignores the position, which only makes the six calls differ in their arguments.
    // Each takes 50 ms, long enough for the calls of one group to overlap.
    await run(...Array.from({ length: 6 }, (_, at): Calls[0] => ['slow-look', { ms: 50, at }]))
  })
  expect(slow.most).toBe(4)
})

it('repeated reads return the current content', async () => {
  const { statuses } = await inLoop(async (run) => {
    const look: Calls[0] = ['file-list', { path: '.' }]
    await run(look)
    await writeFile(join(folder, 'made-by-the-user.txt'), 'a\n')
    // The call is identical to the previous one, so an answer kept from then would lack the new
    // file.
    expect(await run(look)).toEqual([expect.stringContaining('made-by-the-user.txt')])
    for (let round = 0; round < 4; round++) await run(['file-read', { path: 'made-by-the-user.txt' }])
  })
  expect(new Set(statuses)).toEqual(new Set(['success']))
})

// Each row gives the case, whether the insertion should work, and the calls made before it. A line
// number counts only if the model has seen the file in its present state, whether through
// file-read or through a command that prints it.
it.each<[string, boolean, Calls]>([
  ['a line number without reading the file', false, []],
  ['a line number after a read', true, [['file-read', { path: 'a.txt' }]]],
  [
    'a line number after reading the file with a command',
    true,
    [['shell-exec', { command: 'sed -n 1,2p a.txt' }]],
  ],
  [
    'a line number when a command has changed the file since',
    false,
    [
      ['file-read', { path: 'a.txt' }],
      ['shell-exec', { command: 'echo 0 > a.txt' }],
    ],
  ],
])('inserts by %s: %s', async (_case, isInserted, earlier) => {
  const { statuses } = await inLoop(async (run) => {
    await writeFile(join(folder, 'a.txt'), 'a\nb\n')
    // In the first row this is an empty batch, which ends without an answer.
    await run(...earlier)
    await run(['code-insert', { path: 'a.txt', line: 2, content: 'new' }])
    expect((await textOf('a.txt')).includes('new')).toBe(isInserted)
  })
  expect(statuses.at(-1)).toBe(isInserted ? 'success' : 'edit_requires_fresh_read')
})

it('replaces exact matches, and shows the file after two failed edits', async () => {
  await inLoop(async (run) => {
    await writeFile(join(folder, 'a.txt'), 'const a = 1\nconst b = 2\n')
    const edit = (oldString: string): Calls[0] => [
      'replace-in-file',
      { filePath: 'a.txt', oldString, newString: 'x' },
    ]
    expect(await run(edit('const b = 3'))).toEqual([expect.stringContaining('const b = 2')]) // the file was never read
    // A successful edit resets the count of failures, so the next failed one is again the first.
    await run(edit('a = 1'))
    expect(await textOf('a.txt')).toContain('const x\n')
    expect(await run(edit('c = 3'))).toEqual([expect.not.stringContaining('连续编辑失败')])
    // Second failure in a row: the answer now includes the current text, in which the first line
    // has changed but const b = 2 is still there.
    expect(await run(edit('c = 4'))).toEqual([expect.stringMatching(/连续编辑失败 2 次[^]+const b = 2/)])
    await run(edit('b = 2'))
    expect(await run(edit('c = 5'))).toEqual([expect.not.stringContaining('连续编辑失败')])
  })
})

it('shows the text of a Word file after failed edits', async () => {
  const body = '<w:document><w:body><w:p><w:r><w:t>一次付清</w:t></w:r></w:p></w:body></w:document>'
  await inLoop(async (run) => {
    // This one entry is enough for the text to be extracted; the other parts of a Word file are
    // absent.
    const file = new JSZip().file('word/document.xml', body)
    await writeFile(join(folder, 'a.docx'), await file.generateAsync({ type: 'nodebuffer' }))
    const edit: Calls[0] = ['replace-in-file', { filePath: 'a.docx', oldString: '两次', newString: 'x' }]
    await run(edit)
    // The answer must end with the plain paragraph text, not with the XML or the bytes of the
    // archive.
    expect(await run(edit)).toEqual([expect.stringMatching(/连续编辑失败 2 次。它现在的内容：\n一次付清$/)])
  })
})

const wait = { timeout: 20_000 }

/** Returns the ids of processes with this command line. */
const running = (line: string): string => spawnSync('pgrep', ['-f', `^${line}`]).stdout.toString()

it('a skip ends the running command immediately and cancels the later calls', async () => {
  const { statuses } = await inLoop(async (run) => {
    const batch = run(
      ['shell-exec', { command: 'sleep 31.41; echo late > late.txt' }],
      ['file-write', { path: 'next.txt', content: '' }],
    )
    // The skip must hit a running command, so the test waits until the process exists.
    await expect.poll(() => running('sleep 31.41'), wait).not.toBe('')
    triggerStepAbort('t')
    // Unlike a stop, a skip lets the batch finish normally, with an answer for each call.
    const answers = await batch
    expect(answers[0]).toContain('用户跳过了此命令（sleep 31.41; echo late > late.txt）')
    expect(answers[1]).toContain('没有执行')
    await expect.poll(() => running('sleep 31.41'), wait).toBe('')
    // Neither the rest of the skipped command, after the sleep, nor the later write may leave a
    // file.
    expect([...(await filesIn(folder)).keys()]).toEqual([])
  })
  expect(statuses).toEqual(['skipped-by-user', 'skipped-by-user'])
})

it('reports a timeout of a command', async () => {
  await inLoop(
    async (run) => {
      expect(await run(['shell-exec', { command: 'sleep 31.42' }])).toEqual([
        expect.stringContaining('执行超时'),
      ])
      // Answering isn't enough: the process, which would sleep for half a minute, must be ended
      // too.
      await expect.poll(() => running('sleep 31.42'), wait).toBe('')
    },
    { shellTimeoutMs: 3000 },
  )
})

it('starts no more calls after a stop', async () => {
  const { statuses } = await inLoop(async (run, task) => {
    const batch = run(
      ['shell-exec', { command: 'sleep 31.43' }],
      ['file-write', { path: 'next.txt', content: '' }],
    )
    // The batch can reject while the test is still polling. Without a handler attached by then,
    // Node would report an unhandled rejection; the assertion below still sees the error.
    batch.catch(() => {})
    await expect.poll(() => running('sleep 31.43'), wait).not.toBe('')
    task.cancel()
    await expect(batch).rejects.toThrow()
    await expect.poll(() => running('sleep 31.43'), wait).toBe('')
    expect([...(await filesIn(folder)).keys()]).toEqual([])
  })
  // A call that was aborted by the stop has no outcome and is passed over without a report, and
  // the write was never started.
  expect(statuses).toEqual([])
})

it('a stop during a question does not count as a refusal', async () => {
  const { answered } = await inLoop(async (run, task) => {
    await writeFile(join(folder, 'a.txt'), '')
    const batch = run(['file-delete', { path: 'a.txt' }])
    batch.catch(() => {})
    // The loop isn't trusted here, so the deletion waits for the user's approval. The stop has to
    // come while that question is open.
    await expect.poll(() => task.approval, wait).toBeDefined()
    task.cancel()
    await expect(batch).rejects.toThrow()
    expect((await filesIn(folder)).size).toBe(1)
  })
  // A refusal would have produced an answer for the model; a stop leaves the call unanswered and
  // the file in place.
  expect(answered).toEqual([])
})

// Each row gives the case, the wrong arguments, the correction that the scripted model returns,
// and the text expected in the file. In the first, a placeholder stands for the long value, which
// must be put back in full. In the second, the proposed content occurs nowhere in the arguments,
// so nothing is written.
it.each<[string, ToolArgs, string, string | undefined]>([
  [
    'a value under a wrong name',
    { path: 'a.txt', body: 'long '.repeat(100) },
    '{"path":"a.txt","content":"<<TEXT_1>>"}',
    'long '.repeat(100),
  ],
  [
    'a value that the model has invented',
    { path: 'a.txt', note: 'x' },
    '{"path":"a.txt","content":"made up"}',
    undefined,
  ],
])('corrects arguments only from existing values: %s', async (_case, args, answer, written) => {
  const provider = scriptedProvider(answer)
  const { statuses } = await inLoop(
    async (run) => {
      await run(['file-write', args])
      expect(await textOf('a.txt').catch(() => undefined)).toBe(written)
    },
    { llmProvider: provider },
  )
  // The model is asked for a correction once, even if its proposal is unusable.
  expect(provider.asked).toHaveLength(1)
  expect(statuses).toEqual([written ? 'success' : 'error'])
})

/**
 * Maps absolute paths to contents, including subfolders, so that two states of a folder can be
 * compared as a whole. Paths containing .rezazevar are left out, since they aren't among the files
 * a test expects.
 */
async function filesIn(place: string): Promise<Map<string, string>> {
  const entries = await readdir(place, { recursive: true, withFileTypes: true })
  const names = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name))
  const shown = names.filter((name) => !name.includes('.rezazevar'))
  return new Map(await Promise.all(shown.map(async (name) => [name, await readFile(name, 'utf8')] as const)))
}

it('changes only the named files among many with the same name', async () => {
  const isSource = (name: string) => /\.(?:js|cjs|ts|cts)$/.test(name)
  await cp('node_modules/zod', folder, { recursive: true })
  // Starts as the real state and is changed below while the calls are being built, before any of
  // them runs. It ends up as the state that they should produce.
  const expected = await filesIn(folder)
  const sources = [...expected.keys()].filter(isSource)
  const calls = sources
    .filter((_, at) => at % 6 === 0)
    .slice(0, 100)
    .map((path, at): Calls[0] => {
      const text = expected.get(path) ?? ''
      // Alternates between absolute and relative paths. As the kind repeats every five calls, each
      // kind that uses this name occurs with both forms.
      const named = at % 2 ? path : path.slice(folder.length + 1)
      const kind = at % 5
      if (kind === 0) return ['file-read', { path: named }]
      if (kind === 1) {
        expected.set(path, 'export {}\n')
        return ['file-write', { path: named, content: 'export {}\n' }]
      }
      if (kind === 2) {
        expected.delete(path)
        return ['file-delete', { path: named }]
      }
      if (kind === 3) {
        // A new file that shares its name with files elsewhere.
        const fresh = join(dirname(path), 'helpers', 'index.ts')
        // Two chosen files may share a folder and so lead to the same new file. The content set
        // first is kept, and the later call writes it again.
        if (!expected.has(fresh)) expected.set(fresh, `export const a = ${at}\n`)
        return ['file-write', { path: fresh, content: expected.get(fresh) }]
      }
      expected.set(path, `// ${at}\n${text}`)
      return ['code-insert', { path: named, line: 1, content: `// ${at}` }]
    })
  // Makes sure that the package is large enough: taking every sixth file, the hundredth is at
  // index 594.
  expect(calls).toHaveLength(100)
  const { statuses } = await inLoop(async (run) => {
    // An error message that mentions another file with the same name.
    await run(['shell-exec', { command: 'echo "    at run (src/v4/index.ts:3:1)"; exit 1' }])
    // Batches of seven mix the kinds of calls; 100 calls make 14 full batches and one of two.
    while (calls.length > 0) {
      const batch = calls.splice(0, 7)
      // Inserting by line number requires that the model has seen the current file, so each such
      // file is read in a batch of its own first.
      for (const [name, args] of batch)
        if (name === 'code-insert') await run(['file-read', { path: args.path }])
      await run(...batch)
    }
  }, agreed)
  // The first status belongs to the command that fails on purpose.
  expect(statuses.slice(1).filter((status) => status !== 'success')).toEqual([])
  // Comparing whole folders also reveals a change to a file that no call has named.
  expect(await filesIn(folder)).toEqual(expected)
}, 180_000)

it('caches the text of a document, not its bytes', async () => {
  const document = new JSZip()
  document.file('word/document.xml', '<w:p><w:r><w:t>甲方付款</w:t></w:r></w:p>')
  await writeFile(join(folder, 'a.docx'), await document.generateAsync({ type: 'uint8array' }))
  const { memory } = await inLoop(async (run) => void (await run(['file-read', { path: 'a.docx' }])))
  // Exactly one entry, holding the extracted text; the zipped bytes would be useless to later
  // checks against what the model has read.
  expect([...memory.fileReadCache.values()].map(({ content }) => content)).toEqual(['甲方付款'])
})
