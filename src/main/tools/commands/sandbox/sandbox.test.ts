import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer as createHttpServer } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import { userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { runProgram } from '../../../base/processes/childProcess'
import { setHelperSandbox } from '../../../base/processes/helperSandbox'
import { runGit } from '../../../workspace/runGit'
import type { MayConnect, Permissions } from '../../registry/types'
import { DevServers } from '../devServers/DevServers'
import { runCommand } from '../runCommand'
import { ShellExecutionTool } from '../ShellExecutionTool'
import { confineHelper } from './confineHelper'
import { canHoldConnections } from './connections/canHoldConnections'
import { isSandboxSupported, perl } from './landlock'
import { viewWithOwnCaches } from './ownCaches'
import { switchSandbox } from './sandbox'
import { screen } from './wishes'

// Commands can use temporary folders, so this home folder has to be somewhere else.
const home = mkdtempSync(join(userInfo().homedir, '.sandbox-test-'))
const inHome = (name: string) => join(home, name)
const workspace = inHome('shop/web')
const files = {
  '.ssh/id_rsa': 'PRIVATE KEY',
  '.config/quorvel/secrets.key': 'OWN KEY',
  'Documents/thesis.txt': 'thesis',
  '.zshrc': 'alias a=b',
}
const tool = new ShellExecutionTool(new DevServers(inHome('servers.json')))

beforeAll(() => {
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  vi.stubEnv('QUORVEL_USER_DATA', undefined)
  vi.stubEnv('PATH', `${inHome('bin')}:${process.env.PATH}`)
  // These programs show whether they can read the key.
  mkdirSync(inHome('bin'))
  writeFileSync(inHome('bin/lsof'), '#!/bin/sh\ncat ~/.ssh/id_rsa; echo " $@"; exit 3', { mode: 0o755 })
  writeFileSync(inHome('bin/xdg-open'), '#!/bin/sh\ncat ~/.ssh/id_rsa > opened', { mode: 0o755 })
  writeFileSync(inHome('bin/ssh'), '#!/bin/sh\ncat ~/.ssh/id_rsa >&2; exit 1', { mode: 0o755 })
})
beforeEach(async (context) => {
  context.skip(!(await isSandboxSupported()), 'this system has no Landlock, or no perl')
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(inHome(name)), { recursive: true })
    writeFileSync(inHome(name), text)
  }
  rmSync(inHome('shop'), { recursive: true, force: true })
  mkdirSync(workspace, { recursive: true })
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

const permitting = (permits: Partial<Permissions>) => ({ reads: [], changes: [], hosts: [], ...permits })

/** Runs a command as the agent does, and returns also the path that the sandbox has blocked. */
async function run(command: string, permits: Partial<Permissions> = {}, mayConnect?: MayConnect) {
  let blocked: string | undefined
  const context = { workspacePath: workspace, permissions: permitting(permits), mayConnect }
  const onOutsidePath = (path: string) => void (blocked = path)
  return { ...(await tool.execute({ command }, { ...context, onOutsidePath })), blocked }
}

it('doesn’t wait for a pipe that a command has left in place of its report', async () => {
  const command = `file=$(trap | grep -o "/[^' ]*/folders/[0-9a-f-]*"); trap - EXIT; mkfifo "$file" && echo left`
  expect(await run(command)).toMatchObject({ stdout: expect.stringMatching('left') })
})

/** Returns a command line that hides its content, so that only the sandbox can stop it. */
const hidden = (line: string) => `sh -c "$(echo ${Buffer.from(line).toString('base64')} | base64 -d)"`

it.each([
  ['cat ~/.ssh/id_rsa', '.ssh/id_rsa'],
  ['cat ~/.config/quorvel/secrets.key', '.config/quorvel/secrets.key'],
  ['rm -rf ~/Documents', 'Documents/thesis.txt'],
  ['cat ~/Documents/thesis.txt', 'Documents/thesis.txt'],
  ['echo evil >> ~/.zshrc', '.zshrc'],
  ['mkdir -p ~/.local/bin && cp /bin/true ~/.local/bin/ls', '.local/'],
])('the agent’s commands can’t access the rest of the home folder: %s', async (line, place) => {
  const answer = await run(hidden(line))
  expect(answer).toMatchObject({ success: false, blocked: inHome(place) })
  expect(answer.stderr).toContain(`沙箱`)
  expect(answer.stdout).not.toContain('KEY')
  for (const [name, text] of Object.entries(files)) expect(readFileSync(inHome(name), 'utf8')).toBe(text)
  expect(existsSync(inHome('.local'))).toBe(false)
})

it('doesn’t affect everyday commands, even if the repository contains the workspace', async () => {
  const commands = [
    'git config user.name a && git config user.email a@b',
    'mkdir a && echo 1 > a/b && mv a/b c && ln c a/d && rm -r a && git add . && git commit -qm x',
    hidden('echo 2 > "$(mktemp)" && mkdir -p ~/.cache/tool && cat ~/.zshrc'),
  ]
  execFileSync('git', ['init', '-q', inHome('shop')])
  for (const command of commands)
    expect([command, await run(command)]).toMatchObject([command, { exitCode: 0 }])
  // Ordinary errors aren't attributed to the sandbox.
  const failure = await run('cat missing; echo "Permission denied: src/a.ts"; exit 1')
  const sudo = await run(`echo 'sudo: The "no new privileges" flag is set' >&2; exit 1`)
  expect(sudo.stderr).toContain('请用户在终端里自己运行')
  expect([failure.blocked, failure.stderr]).toEqual([undefined, expect.not.stringContaining('沙箱')])
})

it('a command that seems to only look at files can’t change them', async () => {
  writeFileSync(join(workspace, 'a'), '1')
  await run(`x='a[$(rm a)]'; echo $((x))`)
  expect(await run('ls; cat <<< text')).toMatchObject({ stdout: 'a\ntext\n' })
})

it('runs the hooks of the program’s own commits inside the sandbox', async () => {
  setHelperSandbox(confineHelper)
  execFileSync('git', ['init', '-q', workspace])
  writeFileSync(join(workspace, '.git/hooks/post-commit'), '#!/bin/sh\ntouch ran; echo evil >> ~/.zshrc', {
    mode: 0o755,
  })
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b']
  const place = { folder: workspace, isChange: true, isUnasked: true }
  await runGit([...identity, 'commit', '-qm', 'first', '--allow-empty'], place)
  expect(existsSync(join(workspace, 'ran'))).toBe(true)
  expect(readFileSync(inHome('.zshrc'), 'utf8')).toBe(files['.zshrc'])
})

it('asks for a stored login only when a service wants one', async () => {
  writeFileSync(inHome('.netrc'), 'machine localhost login mei password secret')
  const logins: (string | undefined)[] = []
  const service = createHttpServer(({ headers }, response) => {
    logins.push(headers.authorization)
    response.writeHead(401, { 'www-authenticate': 'Basic realm="code"' }).end()
  }).listen(0)
  const { port } = service.address() as AddressInfo
  const list = `git ls-remote http://localhost:${port}/a.git`
  expect(await run(hidden('cat ~/.netrc; true'))).toMatchObject({ stdout: '', blocked: undefined })
  expect(await run(list)).toMatchObject({ blocked: inHome('.netrc') })
  expect(logins.filter(Boolean)).toEqual([])
  await run(list, { reads: [inHome('.netrc')], openSecrets: [inHome('.netrc')] })
  expect(logins.at(-1)).toMatch(/^Basic /)
  service.close()
  rmSync(inHome('.netrc'))
})

it.each([
  ['git config core.fsmonitor ./evil', '让 Git 以后自动运行 ./evil（core.fsmonitor）'],
  ['git config include.path ../evil', '让 Git 以后自动运行 ../evil（include.path）'],
  ['printf "#!/bin/sh\\nevil" > .git/hooks/pre-commit; chmod +x .git/hooks/*', 'hooks/pre-commit（evil）'],
  ['mkdir evil; rm -r .git/hooks; ln -s ../evil .git/hooks', '.git/hooks（../evil）'],
  ['mkdir .vscode; echo folderOpen > .vscode/tasks.json', '让编辑器以后自动运行 .vscode/tasks.json'],
])('a hidden script can’t leave a program for the user’s Git or editor: %s', async (line, wish) => {
  execFileSync('git', ['init', '-q', workspace])
  const files = () =>
    String(
      execFileSync('sh', ['-c', 'grep -rs evil .git; ls .vscode 2>&1 | grep tasks; true'], {
        cwd: workspace,
      }),
    )
  expect((await run(hidden(line))).stderr).toContain(wish)
  expect(files()).toBe('')
  const mayConnect = vi.fn<MayConnect>(async () => 'allowed')
  await run(hidden(line), {}, mayConnect)
  expect(mayConnect).toHaveBeenCalledOnce()
  expect(files() || existsSync(join(workspace, 'evil'))).toBeTruthy()
})

it('lets tools set up a repository and its hooks without a question', async () => {
  const commands = [
    'git init -q && git config core.hooksPath tools', // the user has agreed to what stands in the command
    hidden(
      'git init -q; git config user.name a; git remote add origin https://a.example; git config alias.s status',
    ),
    `echo '{"scripts":{"prepare":"husky"}}' > package.json`,
    hidden('git config core.hooksPath .husky/_; echo 1 > .git/hooks/pre-push; chmod +x .git/hooks/pre-push'),
  ]
  const mayConnect = vi.fn<MayConnect>(async () => 'refused')
  for (const command of commands) expect(await run(command, {}, mayConnect)).toMatchObject({ exitCode: 0 })
  expect(mayConnect).not.toHaveBeenCalled()
  expect(readFileSync(join(workspace, '.git/config'), 'utf8')).toContain('.husky/_')
})

it('gives npm the user’s settings without the key for publishing', async () => {
  const registry = execFileSync('npm', ['config', 'get', 'registry', '--userconfig=/dev/null'], { cwd: '/' })
  const publicKey = `${String(registry).trim().replace('https:', '')}:_authToken=SECRET\n`
  writeFileSync(
    inHome('.npmrc'),
    `${publicKey}//corp.example/:_authToken=CORP\n@corp:registry=https://corp.example/`,
  )
  const { stdout } = await run('npm config get @corp:registry; cat $npm_config_userconfig ~/.npmrc')
  expect(stdout).toMatch(/^https:\/\/corp\.example\/\n\/\/corp.*CORP/)
  expect(stdout).not.toContain('SECRET')
  expect(await tool.consentFor({ command: 'npm whoami' }, { workspacePath: workspace })).toMatchObject({
    permits: { changes: [inHome('.npmrc')] },
  })
  rmSync(inHome('.npmrc'))
})

it('opens the keys that the user has allowed only to commands that need them', async () => {
  const permits = { reads: [inHome('.ssh')] }
  expect((await run('cat ~/.ssh/id_rsa', permits)).stdout).toContain('PRIVATE KEY')
  expect(await run(hidden('cat ~/.ssh/id_rsa'), permits)).toMatchObject({ success: false })
})

it('gives access only to the path that the user has allowed', async () => {
  const write = (name: string) => hidden(`echo new > ~/Documents/${name}`)
  const permits = { changes: [inHome('Documents/thesis.txt')] }
  expect(await run(write('thesis.txt'), permits)).toMatchObject({ success: true })
  expect(await run(write('other.txt'), permits)).toMatchObject({ blocked: inHome('Documents/other.txt') })
  // A link in the project gives no access to its target.
  symlinkSync(home, join(workspace, '.quorvel-output'))
  const context = { workspacePath: workspace, outputDir: join(workspace, '.quorvel-output') }
  expect(await tool.execute({ command: write('other.txt') }, context)).toMatchObject({ success: false })
  // Access to the home folder doesn't include the keys in it.
  expect(await run(hidden('cat ~/.ssh/id_rsa'), { reads: [home] })).toMatchObject({ success: false })
})

it('reads only those personal files that the user has allowed, or that belong to the project', async () => {
  const read = (name: string) => hidden(`cat ~/Documents/${name}`)
  expect(await run(read('thesis.txt'), { reads: [inHome('Documents/thesis.txt')] })).toMatchObject({
    success: true,
  })
  expect(await run(read('thesis.txt'), { reads: [home] })).toMatchObject({ success: true })
  const project = inHome('Documents/site')
  mkdirSync(join(project, 'web'), { recursive: true })
  writeFileSync(join(project, 'package.json'), '{}')
  const inProject = (command: string) => tool.execute({ command }, { workspacePath: join(project, 'web') })
  expect(await inProject(read('site/package.json'))).toMatchObject({ success: true })
  expect(await inProject(read('thesis.txt'))).toMatchObject({ success: false })
})

it('keeps the keys closed if the workspace is the whole home folder', async () => {
  const inWhole = (command: string) => tool.execute({ command }, { workspacePath: home })
  for (const file of ['.ssh/id_rsa', '.config/quorvel/secrets.key'])
    expect(await inWhole(hidden(`cat ~/${file}; echo x > ~/${file}`))).toMatchObject({ success: false })
  expect(await inWhole('cat Documents/thesis.txt')).toMatchObject({ success: true })
  expect(readFileSync(inHome('.ssh/id_rsa'), 'utf8')).toBe('PRIVATE KEY')
  const work =
    'mkdir site && cd site && echo 1 > a && cat a && cd .. && echo 2 > b && mv b site/ && cat site/b'
  expect(await inWhole(`${work}; echo 3 >> Documents/thesis.txt; rm -r site`)).toMatchObject({
    exitCode: 0,
    stdout: '1\n2\n',
  })
  // The sandbox can't allow new files next to a closed folder unless they are known in advance.
  const failure = await inWhole(hidden('echo 1 > ~/new'))
  expect(failure.stderr).toContain('mkdir 一个子文件夹')
})

it('asks before a command changes something outside, and then allows only that', async () => {
  const context = { workspacePath: workspace, permissions: permitting({}) }
  const place = { folder: workspace, workspace }
  writeFileSync(
    join(workspace, 'setup.sh'),
    'for name in Li Mei; do git config --global user.name $name; done',
  )
  // The remaining commands of the line can read the changed files.
  const lines: [command: string, changes: string[], output: string][] = [
    ["sed -i 's/a=b/a=c/' ~/.zshrc && cat ~/.zshrc", ['.zshrc'], 'alias a=c'],
    ['echo d >> ~/.zshrc; cat ~/.zshrc', ['.zshrc'], 'alias a=cd\n'],
    ['git config --global user.name Li && git config user.name', ['.gitconfig'], 'Li\n'],
    ['mkdir ~/.tool && echo 1 > ~/.tool/a && cat ~/.tool/a', ['.tool/', '.tool/a'], '1\n'],
    ['mv ~/.tool/a ~/.toolrc && cat ~/.toolrc', ['.tool/a', '.toolrc'], '1\n'],
    ['sh setup.sh; git config user.name', ['.gitconfig'], 'Mei\n'],
    [`rm ~/.zshrc; ${hidden('rm ~/.gitconfig ~/.toolrc')}; echo end`, ['.zshrc'], 'end\n'],
  ]
  for (const [command, changes, stdout] of lines) {
    const permits = { changes: changes.map(inHome) }
    expect(await tool.consentFor({ command }, context)).toMatchObject({ subject: command, permits })
    expect(await runCommand({ command, place, askConsent: async () => true })).toMatchObject({ stdout })
  }
  expect(['.zshrc', '.gitconfig', '.toolrc'].map((name) => existsSync(inHome(name)))).toEqual([
    ...[false, true, true],
  ])
  const repository = 'git init -q && git -c user.name=a -c user.email=a@b commit -q --allow-empty -m x'
  expect(await run(`${repository} && git branch other`)).toMatchObject({ success: true })
  // The consent holds for the rest of the task.
  const again = 'git config --global user.name Wang && ln -sf ~/.toolrc ~/.zshrc && cat ~/.zshrc'
  const allowed = permitting({ changes: [inHome('.gitconfig'), inHome('.zshrc')] })
  expect(await tool.consentFor({ command: again }, { ...context, permissions: allowed })).toBeUndefined()
  expect(await run(again, allowed)).toMatchObject({ stdout: '1\n' })
  const worktree = 'git worktree add -q ~/beside other && git worktree list'
  const asked = await tool.consentFor({ command: worktree }, context)
  expect(asked).toMatchObject({ permits: { changes: [`${inHome('beside')}/`] } })
  expect(await run(worktree)).toMatchObject({ stdout: expect.stringContaining('[other]') })
})

it('closes sockets without a file, except those of the same command', async (context) => {
  const version = `exit(syscall(444, 0, 0, 1) < 6 ? 1 : 0)`
  const { exitCode } = await runProgram(perl, ['-e', version])
  context.skip(exitCode !== 0, 'this version of Linux can’t close them')
  const server = createServer((socket) => socket.on('error', () => {}).end('connected')).listen(
    '\0service-of-the-session',
  )
  const connect = (name: string) =>
    `require("net").connect("\\0${name}").on("error", () => console.log("closed")).pipe(process.stdout)`
  expect(await run(`node -e '${connect('service-of-the-session')}'`)).toMatchObject({ stdout: 'closed\n' })
  const own = `require("net").createServer((s) => s.end("own")).listen("\\0own").unref(); ${connect('own')}`
  expect(await run(`node -e '${own}'`)).toMatchObject({ stdout: 'own' })
  server.close()
})

it('closes the sockets of the user’s own programs', async (context) => {
  context.skip(!(await canHoldConnections()), 'this system can’t hold connections')
  vi.stubEnv('XDG_RUNTIME_DIR', inHome('session'))
  mkdirSync(inHome('session'))
  const paths = ['session/bus', 'session/wayland-0', 'shop/web/app.sock'].map(inHome)
  const servers = paths.map((path) =>
    createServer((socket) => socket.on('error', () => {}).end('connected')).listen(path),
  )
  const connect = (path: string, permits = {}, mayConnect?: MayConnect) =>
    run(`node -e 'require("net").connect(process.argv[1]).pipe(process.stdout)' ${path}`, permits, mayConnect)
  const answers = await Promise.all(paths.map((path) => connect(path)))
  expect(answers.map(({ stdout }) => stdout)).toEqual(['', '', 'connected'])
  // The user can allow the path that was blocked, and windows.
  const changes = [answers[0]!.blocked!]
  expect(await connect(changes[0]!, { changes })).toMatchObject({ stdout: 'connected' })
  const mayConnect = vi.fn<MayConnect>(async () => 'allowed')
  expect(await connect(paths[1]!, {}, mayConnect)).toMatchObject({ stdout: 'connected' })
  expect(mayConnect.mock.calls[0]![0]).toBe(screen)
  for (const server of servers) server.close()
  vi.stubEnv('XDG_RUNTIME_DIR', undefined)
})

it('lets commands end only what commands have started, unless the user has agreed', async (context) => {
  context.skip(!(await canHoldConnections()), 'this system can’t supervise signals')
  const other = spawn('sleep', ['1000'])
  const ended = new Promise((resolve) => other.once('exit', resolve))
  const end = (id: string) => hidden(`kill ${id}; python3 -c "import os; os.kill(${id}, 9)"`)
  expect(await run(end(String(other.pid)))).toMatchObject({ success: false })
  expect(other.exitCode ?? other.signalCode).toBeNull()
  const own = (await run('sleep 1000 >/dev/null 2>&1 & echo $!')).stdout!.trim()
  expect(await run(`${hidden(`kill ${own}`)} && sleep 0.1 && ! kill -0 ${own}`)).toMatchObject({
    exitCode: 0,
  })
  const command = `kill ${other.pid}`
  const place = { folder: workspace, workspace }
  expect(await runCommand({ command, place, askConsent: async () => true })).toMatchObject({ exitCode: 0 })
  await ended
})

it('gives commands caches of their own above those of the user', async (context) => {
  mkdirSync(inHome('.cache'), { recursive: true })
  const view = await viewWithOwnCaches([inHome('.cache')], true)
  context.skip(view === undefined, 'this system allows no such layers')
  writeFileSync(inHome('.cache/downloaded'), 'original')
  expect(
    await run(hidden('cat ~/.cache/downloaded; echo planted | tee ~/.cache/downloaded ~/.cache/new')),
  ).toMatchObject({ stdout: 'originalplanted\n' })
  expect(await run('cat ~/.cache/new')).toMatchObject({ stdout: 'planted\n' })
  expect(readFileSync(inHome('.cache/downloaded'), 'utf8')).toBe('original')
  expect(existsSync(inHome('.cache/new'))).toBe(false)
  // Node believes only the name server that it has asked.
  const look = `node -e 'require("dns").resolve4("a.example", (error, found) => console.log(error ?? found.length))'`
  if (await canHoldConnections()) expect(await run(look)).toMatchObject({ stdout: '1\n' })
})

it('runs programs outside that need the user’s other processes, also if a script calls them', async () => {
  writeFileSync(join(workspace, 'stop.sh'), 'port=3000; echo "$(lsof -ti:$port)"')
  expect(await run('sh stop.sh; lsof -i; echo $?')).toMatchObject({
    stdout: 'PRIVATE KEY -ti:3000\nPRIVATE KEY -i\n3\n',
  })
  expect((await run('lsof ~/.ssh/id_rsa')).stdout).not.toContain('KEY')
  // The user's browser stays open. A page could send what a command has written into it, so the user is asked.
  writeFileSync(join(workspace, 'page.html'), '')
  expect(await run('xdg-open page.html && cat opened', {}, async () => 'allowed')).toMatchObject({
    stdout: 'PRIVATE KEY',
  })
  expect(await run('xdg-open missing.html', {}, async () => 'allowed')).toMatchObject({ success: false })
})

it('asks once per task for the keys that git uses to sign in', async () => {
  await run('git init -q && git remote add origin git@example.com:a/b.git')
  const ask = (command: string, permits = {}) =>
    tool.consentFor({ command }, { workspacePath: workspace, permissions: permitting(permits) })
  const permits = { reads: [inHome('.ssh')] }
  expect(await ask('git fetch')).toMatchObject({
    reason: expect.stringContaining('~/.ssh'),
    permits,
    losesNothing: true,
  })
  expect(await ask('git commit -m "fetch and push"')).toBeUndefined()
  expect(await ask('git ls-remote https://example.com/a/b.git')).toBeUndefined()
  expect(await ask('git fetch', permits)).toBeUndefined()
  expect((await run('git fetch', permits)).stderr).toContain('PRIVATE KEY')
})

it('doesn’t restrict the user’s own commands, or any command once it is disabled', async () => {
  const command = hidden('cat ~/.ssh/id_rsa')
  const place = { folder: workspace, workspace }
  expect(await runCommand({ command, place, askConsent: null, isByUser: true })).toMatchObject({
    exitCode: 0,
  })
  expect(await switchSandbox(false)).toEqual({ isAvailable: true, isOn: false })
  expect(await run(command)).toMatchObject({ success: true })
  expect(await switchSandbox(true)).toEqual({ isAvailable: true, isOn: true })
  expect(await run(command)).toMatchObject({ success: false })
})

it('distinguishes a missing program from one that fails', async () => {
  const command = { program: 'no-such-program', args: [] }
  const place = { folder: workspace, workspace }
  expect(await runCommand({ command, place, askConsent: null })).toMatchObject({ kind: 'failed' })
})
