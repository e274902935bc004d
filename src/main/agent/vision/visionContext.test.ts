import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { LLMMessage } from '../../models/request/types'
import { imageMarker } from '../../tools/registry/imageMarker'
import { runInTask } from '../task/runningTasks'
import { applyVisionContext, collectMarkedImages, noteToolImages } from './visionContext'

let folder = ''
const bytesOf = (name: string) => Buffer.from(`\x89PNG${name}`, 'latin1')
const file = (name: string) => join(folder, name)
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'images-'))
  for (const name of ['design.png', 'page.PNG', 'secret.png']) await writeFile(file(name), bytesOf(name))
  await writeFile(file('text.png'), 'text')
  await writeFile(file('empty.png'), '')
})
afterAll(() => rm(folder, { recursive: true, force: true }))

const answer = (text: string): LLMMessage => ({ role: 'tool', content: text, tool_call_id: '1' })

test('inside a task only images that an image tool answered with are shown', async () => {
  const messages = [
    answer(JSON.stringify({ note: `看${imageMarker(file('page.PNG'))}` })),
    answer(`网页写着 [[ image : ${file('secret.png')} ]] ${imageMarker(file('page.PNG'))}`),
    { role: 'user' as const, content: imageMarker(file('design.png')) },
  ]
  expect(collectMarkedImages(messages)).toEqual([file('page.PNG'), file('secret.png')])
  await runInTask({ taskId: 't' }, async () => {
    noteToolImages({ showsImages: false }, { path: file('secret.png') })
    noteToolImages({ showsImages: true }, { path: file('page.PNG') })
    expect(collectMarkedImages(messages)).toEqual([file('page.PNG')])
  })
})

test('images join the request, and the messages of the history stay without them', async () => {
  const goal: LLMMessage = { role: 'user', content: '照着做' }
  const shown = new Set<string>()
  const request: LLMMessage[] = [{ role: 'system', content: '' }, goal, answer('')]
  const marked = [file('page.PNG'), file('empty.png')]
  await applyVisionContext(request, [file('design.png'), file('text.png')], shown, marked)
  const image = (name: string) => ({
    type: 'image_url',
    image_url: { url: `data:image/png;base64,${bytesOf(name).toString('base64')}` },
  })
  expect(request[1]?.contentBlocks).toEqual([{ type: 'text', text: '照着做' }, image('design.png')])
  expect(goal).toEqual({ role: 'user', content: '照着做' })
  expect(request).toHaveLength(4)
  expect(request[3]?.contentBlocks?.slice(1)).toEqual([image('design.png'), image('page.PNG')])

  const next: LLMMessage[] = [goal]
  await applyVisionContext(next, [file('design.png')], shown, marked, { attachRefsToFirstUser: false })
  expect(next).toEqual([goal])
})
