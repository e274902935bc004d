/*
 * Types into a very long text in the code editor while the CPU profiler runs, then prints the
 * stretches in which the page was busy without a pause, with the functions that took the time. It
 * compares nothing, so it fails only if a step throws or times out.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { test } from 'vitest'
import { folder, page, startChat } from './startChat'
import { openInEditor } from './user'
startChat({ isConnected: false, folderName: 'notes' })
test('look', async () => {
  const w = (n: string, t: string | Uint8Array) => writeFileSync(join(folder, n), t)
  // 63,000 lines of 33 characters make about 2 MB.
  w('long.txt', 'some words are here in this line\n'.repeat(63_000))
  await openInEditor(page, folder)
  const open = async (name: string) => { await page.locator(`.workspace-side [role="treeitem"]::-p-text(${name})`).click(); await page.waitForSelector(`.editor-tabs [aria-selected="true"]::-p-text(${name})`) }
  await open('long.txt'); await page.locator('.monaco-editor .view-lines').click(); await wait(1000)
  const cdp = await page.createCDPSession()
  // The interval is in microseconds, so this takes a sample each half millisecond. It must be set
  // before the profiler starts.
  await cdp.send('Profiler.enable'); await cdp.send('Profiler.setSamplingInterval', { interval: 500 }); await cdp.send('Profiler.start')
  // 106 characters at 20 ms each take at least two seconds.
  await page.keyboard.type('some words typed here, in the middle of a long text. '.repeat(2), { delay: 20 })
  await wait(800)
  const { profile } = await cdp.send('Profiler.stop')
  // stretches of busy time
  const byId = new Map(profile.nodes.map((n) => [n.id, n])); const parent = new Map<number, number>()
  // The profile lists only the children of each node. The reversed map allows walking from a
  // sampled function up to its callers.
  for (const n of profile.nodes) for (const c of n.children ?? []) parent.set(c, n.id)
  // Times are in microseconds, and a start of 0 means that no busy stretch is open.
  let t = profile.startTime; let start = 0; let names = new Map<string, number>()
  const idle = new Set(['(idle)', '(program)'])
  // Closes the current stretch and prints it only if it lasted more than 25 ms, with the 14
  // largest entries in milliseconds.
  const flush = () => { if (start && t - start > 25_000) console.log(Math.round((t - start) / 1000), 'ms', [...names].sort((a, b) => b[1] - a[1]).slice(0, 14).map(([n, d]) => `${n} ${Math.round(d / 1000)}`).join(' | ')); start = 0; names = new Map() }
  // Adds the time of a sample to each function on its stack, callers included, so the entries of a
  // stretch can sum to more than its length. The set counts a recursive function once: 500 µs on a
  // stack of A, B, A give A 500 and B 500.
  profile.samples!.forEach((id, i) => { const d = profile.timeDeltas![i]!; t += d; const n = byId.get(id)!; if (idle.has(n.callFrame.functionName)) return flush(); start ||= t; const seen = new Set<string>(); for (let at: number | undefined = id; at; at = parent.get(at)) { const f = byId.get(at)!.callFrame; const name = `${f.functionName || 'anon'}:${f.url.split('/').pop()?.slice(0, 14)}:${f.lineNumber}`; if (!seen.has(name)) names.set(name, (names.get(name) ?? 0) + d); seen.add(name) } })
})
