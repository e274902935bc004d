import { join } from 'node:path'
import { expect, it } from 'vitest'
import { homeFolder } from '../../../base/program/appFolders'
import { allowedEdits, isHarmless, isShowing } from './outsideCalls'

const mayRunOutside = (line: string) => {
  const [name = '', ...args] = line.split(' ')
  const call = { name, args, folder: '/' }
  return isHarmless(call) || isShowing(call)
}

it.each([
  'lsof -ti:3000',
  'lsof -i :3000 -sTCP:LISTEN',
  'fuser -k 3000/tcp',
  'systemctl --user restart shop',
  'xdg-open http://localhost:5173/a?b=1',
  'xdg-open dist/my page.html',
  'code -r src/a.ts',
])('%s may run outside of the sandbox without consent', (line) => expect(mayRunOutside(line)).toBe(true))

it.each([
  'lsof /home/mei/.ssh',
  'ss -D .bashrc',
  'ss --diag=.bashrc',
  'fuser -k notes/a',
  'crontab -r',
  'systemctl --user link /shop/a.service',
  'systemctl poweroff',
  'systemctl start reboot.target',
  'systemctl status shop -H evil.example',
  'xdg-open https://evil.example/?a=1',
  'xdg-open run.desktop',
  'code . --install-extension a.vsix',
  'code -r --install-extension a.vsix',
  'node a.js',
])('%s may not', (line) => expect(mayRunOutside(line)).toBe(false))

it.each([
  ['--global user.name 梅', true],
  ['--global --edit', false],
  ['--global -ze', false],
  ['edit --global', false],
])('git config %s may edit the allowed settings outside of the sandbox: %s', (words, isAllowed) => {
  const settings = join(homeFolder(), '.gitconfig')
  const call = { name: 'git', args: ['config', ...words.split(' ')], folder: '/' }
  expect(allowedEdits(call, [settings])).toEqual(isAllowed ? [settings] : undefined)
})
