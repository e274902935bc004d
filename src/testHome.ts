import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

// Tests never read or change what the program keeps in the home folder of whoever runs them.
const home = mkdtempSync(join(tmpdir(), 'home-'))
process.env.HOME = process.env.USERPROFILE = home
delete process.env.APPDATA
delete process.env.XDG_CONFIG_HOME
afterAll(() => rmSync(home, { recursive: true, force: true }))
