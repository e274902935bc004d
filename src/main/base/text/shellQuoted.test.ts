import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { quotedFor } from './shellQuoted'

const odd = ['a b', "it's", '$(touch x)', '`x`', 'a"b', 'C:\\new', 'wow!', '-v', '', '*', '中文', "\\'!!'\\"]
const shells = ['/bin/sh', '/bin/bash', '/bin/zsh', '/usr/bin/fish', '/bin/tcsh'].filter(existsSync)

test.each(shells)('%s reads any quoted text as one word', (shell) => {
  const line = `printf '%s\\n' ${odd.map((text) => quotedFor(shell, text)).join(' ')}`
  expect(execFileSync(shell, ['-c', line], { encoding: 'utf8' }).split('\n').slice(0, -1)).toEqual(odd)
})

test.each([
  ['/bin/bash', 'a\x03rm -rf ~\n', undefined],
  ['C:\\Windows\\system32\\cmd.exe', 'a & b', '"a & b"'],
  ['cmd.exe', '%PATH%', undefined],
  ['cmd.exe', 'a" & del *', undefined],
  ['/usr/bin/pwsh', 'build', 'build'],
  ['/usr/bin/pwsh', "it's", undefined],
])('%s: %j', (shell, text, quoted) => expect(quotedFor(shell, text)).toBe(quoted))
