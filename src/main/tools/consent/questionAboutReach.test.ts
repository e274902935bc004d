import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { Reach } from '../registry/types'
import { type KnownPlaces, questionAboutReach } from './questionAboutReach'

const workspace = '/projects/shop'
const key = join(homedir(), '.ssh/id_rsa')
const ask = (reach: Partial<Reach>, known: Partial<KnownPlaces> = {}) =>
  questionAboutReach(
    { reads: [], sends: [], ...reach },
    {
      ...{ said: [], repositories: [], workspace },
      permissions: { reads: [], changes: [], hosts: [] },
      ...known,
    },
  )

it('asks in one sentence what is read and where data is sent', () => {
  const sends = [{ to: '1.2.3.4', what: [key, `${workspace}/data/a.csv`] }]
  expect(ask({ reads: [key], sends })).toEqual({
    reason: '会读取工作区以外的 ~/.ssh/id_rsa，并把 data/a.csv 发到 1.2.3.4',
    permits: { reads: [key], hosts: ['1.2.3.4', '1.2.3.4 ← ~/.ssh/id_rsa'] },
  })
  expect(ask({ sends: [{ to: 'a.example' }, { to: 'b.example' }] })?.reason).toBe(
    '会把内容发到 a.example、b.example',
  )
})

it.each([
  ['把 data.csv 发到 https://api.example/v1/items', 'api.example', true],
  ['部署到api.example。', 'api.example', true],
  ['看看 www.example.com', 'example.com', true],
  ['看看 example.com.evil.net 和 not-example.com', 'example.com', false],
  ['打开 https://good.example/example.com', 'example.com', false],
  ['发布到 Vercel', 'vercel', true],
  ['推送到 git@github.com:mei/shop.git', 'github.com/mei/shop', true],
  ['推送到 https://github.com/mei/shop', 'github.com/eve/shop', false],
  ['推送到 github.com', 'github.com/mei/new', true],
])('after the user’s message "%s", they have mentioned %s: %s', (words, to, isNamed) => {
  expect(ask({ sends: [{ to }] }, { said: [words] }) === undefined).toBe(isNamed)
})

it('asks before a secret file is sent, even if the user has mentioned the host', () => {
  const said = ['把日报发到 https://api.example']
  const secret = { to: 'api.example', what: [`${workspace}/.env`] }
  expect(ask({ sends: [secret] }, { said })?.reason).toBe('会把 .env 发到 api.example')
  expect(ask({ sends: [secret] }, { said: [...said, '还有 .env'] })).toBeUndefined()
  expect(ask({ sends: [{ to: 'api.example', isAlwaysAsked: true }] }, { said })).toBeDefined()
})

it('asks again before a secret file is sent to a host that may receive other data', () => {
  const sends = [{ to: 'a.example', what: [`${workspace}/.env`] }]
  const permissions = { reads: [], changes: [], hosts: ['a.example'] }
  const question = ask({ sends }, { permissions })
  expect(question?.reason).toBe('会把 .env 发到 a.example')
  const hosts = [...permissions.hosts, ...question!.permits.hosts]
  expect(ask({ sends }, { permissions: { ...permissions, hosts } })).toBeUndefined()
})

it('allows the repositories of the project, but no others on their host', () => {
  const repositories = ['github.com/mei/shop']
  expect(ask({ sends: [{ to: 'github.com/mei/shop' }] }, { repositories })).toBeUndefined()
  expect(ask({ sends: [{ to: 'github.com' }] }, { repositories })).toBeDefined()
  expect(ask({ sends: [{ to: 'github.com/eve/shop' }] }, { repositories })).toBeDefined()
})

it('asks once for a file, and the next time for its whole folder', () => {
  const [a, b, c] = ['a.md', 'b.md', 'c.md'].map((name) => join(homedir(), 'notes', name)) as [
    string,
    string,
    string,
  ]
  const permissions = { reads: [a], changes: [], hosts: ['a.example'] }
  expect(
    ask({ reads: [a], sends: [{ to: 'a.example', isAlwaysAsked: true }] }, { permissions }),
  ).toBeUndefined()
  expect(ask({ reads: [b] }, { permissions })?.permits?.reads).toEqual([join(homedir(), 'notes')])
  expect(ask({ reads: [c] }, { said: ['参考 ~/notes/c.md'] })).toBeUndefined()
  expect(ask({ reads: [c] }, { said: ['参考 ~/notes 里的文件'] })).toBeUndefined()
  expect(ask({ reads: [c] }, { said: ['参考 ~/notes/a.md'] })).toBeDefined()
  expect(ask({ reads: [c] }, { said: ['参考 ~/notes/日报.md'] })).toBeDefined()
})
