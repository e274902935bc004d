import { afterAll, afterEach, beforeEach } from 'vitest'
import { killPrograms } from './program'

/** Matches the errors of vitest and puppeteer after a test or a call to the page has exceeded its time limit. */
const hangs = /^Test timed out|'protocolTimeout'/

/** The name of the test that has hung. */
let hung: string | undefined

// The tests of a file share a program. If one test hangs, the program is probably blocked, and each of the following
// tests would wait for it, too.
beforeEach(() => {
  if (hung) throw new Error(`The program was ended because this test has hung: ${hung}`)
})

afterEach(({ task }) => {
  if (!task.result?.errors?.some(({ message }) => hangs.test(message))) return
  hung = task.name
  killPrograms()
})

afterAll(killPrograms)
