import { expect, it } from 'vitest'
import { runsOutside } from './runsOutside'

it.each([
  'lsof -ti:3000',
  'kill -9 $(lsof -t -i:3000) 2>/dev/null || true',
  "lsof -i :3000 -sTCP:LISTEN | awk 'NR>1 {print $2}' | xargs -r kill",
  'ss -ltnp | grep 3000 | head -n 5; sleep 1; fuser -k 3000/tcp',
  'xdg-open http://localhost:5173/a?b=1',
  'xdg-open "dist/my page.html"',
])('runs without the sandbox, because it needs the user’s other processes: %s', (line) => {
  expect(runsOutside(line, false)).toBe(true)
})

it.each([
  'npm test',
  'lsof -ti:3000; cat notes',
  'ss | tee ../notes',
  'ss > notes',
  'ss; grep -r key',
  'ss; head 5',
  'lsof ~/.ssh',
  './lsof -i',
  'PATH=. lsof -i',
  'LD_PRELOAD=./a.so ss',
  'lsof() { rm -r x; }; lsof',
  'kill $(node a.js)',
  "ss | awk '{ system($1) }'",
  'ss | xargs sh -c',
  'ss & npm test',
  'xdg-open https://evil.example/?a=1',
  'xdg-open run.desktop',
])('runs in the sandbox: %s', (line) => {
  expect(runsOutside(line, false)).toBe(false)
})

it.each([
  ["sed -i 's/a/b/' ~/.zshrc", true],
  ['rm -r ~/old ~/older && git config --global user.name "Li Lei"', true],
  ["sed -i '1e rm -r x' ~/.zshrc", false],
  ["sed -i 's/a/b/e' ~/.zshrc", false],
  ["sed -i 's/a/b/' ~/.zshrc -e '1e rm -r x'", false],
  ['rm -r ~/old && npm test', false],
  ['rm -r ~/old "$(node a.js)"', false],
  ['git config --global --edit', false],
])(
  'runs without the sandbox after consent, because it only changes the files in its arguments: %s',
  (line, isFree) => {
    expect(runsOutside(line, true)).toBe(isFree)
    expect(runsOutside(line, false)).toBe(false)
  },
)
