/*
 * Checks how the cloud service is selected from the environment and what that writes to the shared
 * `serverConfig`. Each test gets its own temporary folder, and the stubbed variables are restored
 * afterwards. `serverConfig` itself is not reset, so a test has to open a service before it reads
 * values from it.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { serverConfig } from '../../../shared/serverConfig'
import { LocalAccounts } from '../accounts/localAccounts'
import { openCloudService } from './openCloudService'
import { memorySecrets } from './testCloud'

let folder: string
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'quorvel-cloud-'))))
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

const open = () =>
  openCloudService({
    accounts: new LocalAccounts(folder),
    secrets: memorySecrets(),
    userDataFolder: folder,
    completeChat: async () => ({}),
    pageOrigins: [],
  })

it('starts the local service, on another port if the last one is in use', async () => {
  vi.stubEnv('QUORVEL_SERVER_URL', '')
  await (await open()).close()
  const first = serverConfig.SERVER_URL
  // The last part is ten random bytes written as 20 hex digits.
  expect(serverConfig.EXTERNAL_API_KEY).toMatch(/^[a-z]{3}-[a-z]{3}-[0-9a-f]{20}$/)
  // Occupies the port that the first run remembered in this folder, so the second run has to
  // choose another.
  const other = createServer().listen(Number(new URL(first).port), '127.0.0.1')
  await (await open()).close()
  expect(serverConfig.SERVER_URL).not.toBe(first)
  other.close()
})

it('uses the service from the environment, and hides its key from child processes', async () => {
  vi.stubEnv('QUORVEL_SERVER_URL', 'https://service.example/')
  vi.stubEnv('QUORVEL_CLIENT_KEY', 'abc-def-0')
  expect(await open()).toMatchObject({ isExternal: true })
  // The slash at the end of the address is removed.
  expect(serverConfig).toMatchObject({ SERVER_URL: 'https://service.example', EXTERNAL_API_KEY: 'abc-def-0' })
  expect(process.env).not.toHaveProperty('QUORVEL_CLIENT_KEY')
  vi.stubEnv('QUORVEL_SERVER_URL', 'http://service.example')
  await expect(open()).rejects.toThrow('https://')
})
