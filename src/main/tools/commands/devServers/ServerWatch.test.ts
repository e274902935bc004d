/*
 * Checks that the verdict rests on the last program that does more than handle files, so a
 * trailing `tail` or `tee` doesn't hide the test before it.
 */
import { expect, it } from 'vitest'
import { endsInQuietCommand } from './ServerWatch'

it.each([
  ['npm test 2>&1 | tail -60', true],
  ['cd app && timeout 300 npx vitest run > out.log 2>&1; echo "exit $?"; tail out.log', true],
  ['npm test | tee out.log', true],
  ['npm run build && npm start', false],
  ['npm test; npm run dev | head -50', false],
  ['node server.js', false],
])('%s ends in a test or build: %s', (line, isQuiet) => {
  expect(endsInQuietCommand(line)).toBe(isQuiet)
})
