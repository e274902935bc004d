import { mkdtempSync, readdirSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { privateTempFolder } from '../../base/files/privateTempFolder'
import { CodeExecutionTool } from './CodeExecutionTool'

const top = mkdtempSync(join(tmpdir(), 'code-'))
vi.stubEnv('TMPDIR', top)
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(top, { recursive: true })
})
const tool = new CodeExecutionTool(async () => ({ dir: '/tmp/out', fallback: false, fallbackUsed: false }))
const context = { workspacePath: top }

it.each([
  { code: 'console.log(1 + 1);', answer: { success: true, stdout: '2\n', exitCode: 0 } },
  {
    code: 'import { basename } from "node:path"\nenum Size { S = 3 }\nconst size: Size = Size.S\nconsole.log(basename("a/b"), size)',
    language: 'typescript',
    answer: { success: true, stdout: 'b 3\n' },
  },
  { code: 'console.log(process.env.QUORVEL_OUTPUT_DIR)', answer: { stdout: '/tmp/out\n' } },
  { code: 'console.log(process.cwd())', answer: { stdout: `${realpathSync(top)}\n` } },
  { code: 'console.log(typeof require("zod").z)', answer: { stdout: 'object\n' } },
  { code: 'console.log(await require("zod").z.string().parseAsync("a"))', answer: { stdout: 'a\n' } },
  { code: 'console.log("a"); process.exit(3)', answer: { success: false, stdout: 'a\n', exitCode: 3 } },
  { code: 'for (;;) ;', timeout: 300, answer: { success: false, exitCode: -1 } },
  { code: '', answer: { success: false, stderr: '错误：缺少 code 参数，请提供要执行的代码' } },
])(
  'runs $code',
  async ({ answer, ...args }) => {
    expect(await tool.execute(args, context)).toMatchObject(answer)
  },
  60_000,
)

it('runs simultaneous scripts in separate files, and deletes them afterwards', async () => {
  const answers = await Promise.all(
    [1, 2, 3, 4].map((n) => tool.execute({ code: `console.log(${n})` }, context)),
  )
  expect(answers.map(({ stdout }) => stdout)).toEqual(['1\n', '2\n', '3\n', '4\n'])
  expect(readdirSync(privateTempFolder('code-exec'))).toEqual([])
})
