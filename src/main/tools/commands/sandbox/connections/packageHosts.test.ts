import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { isPackageHost } from './packageHosts'

it.skipIf(process.platform === 'win32')(
  'learns from the package manager that connects where its packages are, also after a redirect',
  async () => {
    const registry = createServer((request, response) => {
      const { port } = registry.address() as AddressInfo
      const dist = { tarball: `http://127.0.0.1:${port}/npm.tgz` }
      if (request.url === '/npm/latest') response.end(JSON.stringify({ dist }))
      else if (request.headers.host!.startsWith('localhost')) response.end()
      else response.writeHead(302, { location: `http://localhost:${port}/npm.tgz` }).end()
    })
    await new Promise<void>((resolve) => registry.listen(0, resolve))
    const programs = mkdtempSync(join(tmpdir(), 'programs-'))
    const npm = join(programs, 'npm')
    writeFileSync(npm, `#!/bin/sh\necho http://127.0.0.1:${(registry.address() as AddressInfo).port}/\n`)
    chmodSync(npm, 0o755)
    vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`)
    try {
      expect(await isPackageHost('localhost', 'node server.js')).toBe(false)
      expect(await isPackageHost('localhost', 'npm install left-pad')).toBe(true)
      expect(await isPackageHost('evil.example', 'npm install left-pad')).toBe(false)
    } finally {
      vi.unstubAllEnvs()
      registry.close()
    }
  },
)
