import { expect, it } from 'vitest'
import { splitCdPrefix, suggestCommandFixes } from './suggestCommandFixes'

const settings = {
  mirrorRegistryUrl: 'https://npm.test',
  pypiMirrorUrl: 'https://pip.test',
  gitCloneProxy: 'https://proxy.test/',
}

it.each([
  [
    'cd app && npm i',
    ['npm install --registry=https://npm.test', 'pnpm install --registry=https://npm.test'],
  ],
  ['npm install left-pad --registry=x', ['pnpm add left-pad --registry=x --registry=https://npm.test']],
  ['yarn', ['yarn install --registry=https://npm.test', 'yarn cache clean && yarn install']],
  ['pip3 install flask', ['pip3 install flask -i https://pip.test']],
  [
    'git clone --depth 1 https://github.com/a/b.git',
    ['git clone --depth 1 https://proxy.test/https://github.com/a/b.git'],
  ],
  ['git clone git@github.com:a/b.git', []],
  ['git clone https://me:secret@github.com/a/b.git', []],
  ['npm init', []],
  ['npm ci', []],
  ['yarn add x && rm -rf src', []],
  ['npm i $(cat names)', []],
])('suggests alternatives when %s hangs: %j', (command, fixes) => {
  expect(suggestCommandFixes(command, settings).map((fix) => fix.command)).toEqual(fixes)
})

it('suggests no mirror when none is configured', () => {
  const none = { mirrorRegistryUrl: '', pypiMirrorUrl: '', gitCloneProxy: '' }
  const offered = ['npm i', 'pip install x', 'git clone https://github.com/a/b'].map(
    (command) => suggestCommandFixes(command, none)[0]?.command,
  )
  expect(offered).toEqual(['pnpm install', undefined, undefined])
})

it.each([
  ['python -m http.server', '8000'],
  ['cd web; python3 -m http.server 9000 &', '9000'],
  ['npx serve -l 4000', '4000'],
  ['pnpm run dev', undefined],
  ['npm run start', '5173'],
])('suggests checking the server that %s has started on port %s', (command, port) => {
  const [fix] = suggestCommandFixes(command, settings)
  expect(fix?.command.split('localhost:')[1]).toBe(port ?? '5173')
})

it('splits a leading cd command from the rest', () => {
  expect(splitCdPrefix('cd web app && npm i && ls')).toEqual({ cwd: 'web app', rest: 'npm i && ls' })
  expect(splitCdPrefix(' ls ')).toEqual({ cwd: '', rest: 'ls' })
})
