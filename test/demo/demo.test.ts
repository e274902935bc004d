import { execFile } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'

test('the demo runs to its end and takes its screenshots', async () => {
  const pictures = mkdtempSync(join(tmpdir(), 'quorvel-pictures-'))
  try {
    await promisify(execFile)(process.execPath, ['scripts/demo.js', pictures])
    expect(readdirSync(pictures)).toEqual(['editor.png', 'quorvel.png'])
  } finally {
    rmSync(pictures, { recursive: true })
  }
})
