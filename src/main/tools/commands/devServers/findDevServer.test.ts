/*
 * Runs command lines through the server and watcher detection, with `/w` as the starting folder.
 */
import { expect, it } from 'vitest'
import { findDevServer, isWatcher } from './findDevServer'

it.each([
  ['npm run dev', true],
  ['cd "my web" && npm run dev -- --port 3000 > log 2>&1 &', true],
  ['npm --prefix web run dev', true],
  ['timeout 60 npx vite', true],
  ['python3 -m http.server 8000', true],
  ['npx serve -l 8001', true],
  ['vite build', false],
  ['vite build --watch', true],
  ['vite build && vite preview', true],
  ['pnpm vite --port 3000', true],
  ['npm start', true],
  ['cd api && node src/server.js', true],
  ['python manage.py runserver 8000', true],
  ['node build.js', false],
  ['npm run build', false],
  ['pnpm run dev', false],
  ['echo npm run dev', false],
])('%s starts a server: %s', (command, isServer) => {
  // The result is the matching call rather than a boolean, so a match shows as anything but
  // undefined.
  expect(findDevServer(command, '/w') !== undefined).toBe(isServer)
})

// `vite build --watch` also counts as a server above, but a call that watches is left out of the
// server check here. In `tsc -w & vite` the second call is a server of its own, so the answer is
// false.
it.each([
  ['tsc --watch', true],
  ['npx tsc -w --noEmit', true],
  ['vite build --watch', true],
  ['tsc', false],
  ['tsc -w & vite', false],
])('%s only starts a watcher: %s', (command, isWatching) => {
  expect(isWatcher(command, '/w')).toBe(isWatching)
})

it('returns the folder in which the server runs', () => {
  expect(findDevServer('cd web && npm run dev', '/w')?.folders[0]).toBe('/w/web')
})
