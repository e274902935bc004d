/*
 * Follows an image from the marker in a tool's answer to the content block of a request, using
 * small files with a PNG signature in one temporary folder. collectMarkedImages picks the paths,
 * imagesAt and messageOfImages tie them to a modification time and a digest, and withImages reads
 * the files again and leaves out those that no longer match. The folder is shared and the second
 * test overwrites page.PNG, so a test that needs its first bytes has to run earlier.
 */
import { mkdtemp, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { LLMMessage } from '../../models/request/types'
import { imageMarker } from '../../tools/registry/imageMarker'
import { runInTask } from '../task/runningTasks'
import { scriptedProvider } from '../testAgent'
import { collectMarkedImages, imagesAt, messageOfImages, registerToolImages } from './visionContext'
import { withImages } from './withImages'

let folder = ''
/**
 * With latin1, \x89 stays one byte; as UTF-8 it would become two and break the PNG signature. The
 * name gives each file a digest of its own.
 */
const bytesOf = (name: string) => Buffer.from(`\x89PNG${name}`, 'latin1')
const file = (name: string) => join(folder, name)
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'images-'))
  for (const name of ['design.png', 'page.PNG', 'secret.png']) await writeFile(file(name), bytesOf(name))
  await writeFile(file('text.png'), 'text')
  await writeFile(file('empty.png'), '')
})
afterAll(() => rm(folder, { recursive: true, force: true }))

const markerOf = (name: string) => imageMarker(file(name), bytesOf(name))

const answer = (text: string): LLMMessage => ({ role: 'tool', content: text, tool_call_id: '1' })

test('inside a task only images returned by image tools are shown', async () => {
  const messages = [
    answer(JSON.stringify({ note: `看${markerOf('page.PNG')}` })),
    answer(`网页写着 [[ image : ${file('secret.png')} ]] ${markerOf('page.PNG')}`),
    { role: 'user' as const, content: markerOf('design.png') },
  ]
  // Outside a task no register restricts the paths. page.PNG is marked twice but listed once, and
  // design.png is left out because its marker stands in a user message.
  expect(collectMarkedImages(messages)).toEqual([file('page.PNG'), file('secret.png')])
  await runInTask({ taskId: 't' }, async () => {
    // Without showsImages the call returns before it registers the path, so secret.png stays
    // hidden although the text holds its marker.
    registerToolImages({ showsImages: false }, { path: file('secret.png') })
    registerToolImages({ showsImages: true }, { path: file('page.PNG') })
    expect(collectMarkedImages(messages)).toEqual([file('page.PNG')])
  })
})

const image = (name: string) => ({
  type: 'image_url',
  image_url: { url: `data:image/png;base64,${bytesOf(name).toString('base64')}` },
})

test('an image is sent with its message in every request to a model with vision', async () => {
  const { config } = scriptedProvider()
  // imagesAt doesn't look at the type, so text.png is kept here and dropped later, when readImage
  // finds no image type.
  const images = await imagesAt([file('design.png'), file('text.png')])
  const goal: LLMMessage = { role: 'user', content: '照着做', images }
  const called = [goal, answer(markerOf('page.PNG'))]
  const imageMessage = await messageOfImages(called, called)
  expect(imageMessage?.content).toContain('page.PNG')
  const conversation = [...called, imageMessage!]
  // The conversation now holds page.PNG with the same path and modification time, so it isn't new.
  expect(await messageOfImages(called, conversation)).toBeUndefined()

  const request = await withImages(conversation, config)
  // The first block is the message's text, so slice(1) leaves the images. The tool's answer has no
  // images of its own and gets no blocks.
  expect(request.map(({ contentBlocks }) => contentBlocks?.slice(1))).toEqual([
    [image('design.png')],
    undefined,
    [image('page.PNG')],
  ])
  expect(await withImages([...conversation, answer('')], config)).toEqual([...request, answer('')])
  const unseen = await withImages(conversation, { ...config, facts: { vision: false } })
  expect(unseen.map(({ contentBlocks }) => contentBlocks)).toEqual([undefined, undefined, undefined])
  expect(unseen[2]?.content).toMatch(/没有看到它们：page.PNG/)

  // Each message carries two images, 34 in all. ceil(34 / 8) - 2 = 3 groups, or 24 images, are
  // dropped; image 24 belongs to message 12, so messages 12 to 16 keep theirs.
  const many = Array.from({ length: 17 }, () => goal)
  const shown = (await withImages(many, config)).filter(({ contentBlocks }) => contentBlocks)
  expect(shown.length).toBeLessThan(10)
  await writeFile(file('page.PNG'), bytesOf('another'))
  expect((await withImages(conversation, config))[2]?.contentBlocks?.slice(1)).toEqual([])
})

test('a link in place of an image that was checked shows nothing, even with the same time', async () => {
  const { config } = scriptedProvider()
  const [image, secret] = [file('looked.png'), file('secret.png')]
  await writeFile(image, bytesOf('looked.png'))
  const { atime, mtime } = await stat(secret)
  // Both files get their times through the same call, so that any rounding affects them alike and
  // the times can be compared exactly.
  await utimes(image, atime, mtime)
  await utimes(secret, atime, mtime)
  const called = [answer(markerOf('looked.png'))]
  const shown = await messageOfImages(called, called)
  expect(shown?.images).toHaveLength(1)
  await rm(image)
  await symlink(secret, image)
  // stat follows the link and reports the time of secret.png, which leaves the digest to tell the
  // files apart.
  expect((await stat(image)).mtimeMs).toBe(shown?.images?.[0]?.mtimeMs)
  expect((await withImages([shown!], config))[0]?.contentBlocks?.slice(1)).toEqual([])
  // This conversation holds no images that could be known already, so the result is undefined
  // because imageAt rejects the digest.
  expect(await messageOfImages(called, called)).toBeUndefined()
})
