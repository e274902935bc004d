import { expect, it } from 'vitest'
import { isHarmless, isShowing } from './outsideCalls'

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
  'fuser -k notes/a',
  'crontab -r',
  'systemctl --user link /shop/a.service',
  'systemctl poweroff',
  'xdg-open https://evil.example/?a=1',
  'xdg-open run.desktop',
  'code . --install-extension a.vsix',
  'code -r --install-extension a.vsix',
  'node a.js',
])('%s may not', (line) => expect(mayRunOutside(line)).toBe(false))
