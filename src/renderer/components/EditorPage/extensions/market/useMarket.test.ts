/*
 * Tests the market store with a host whose answers are held back, so that each test decides when
 * and in what order they arrive. Calls collect in `requests` in the order they were made. The
 * gallery's cache isn't reset between tests, so a repeated query and page may make no request.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { addPage, changeQuery, searchMarket, useMarket } from './useMarket'

type Answer =
  { success: true; extensions: { id: string }[]; totalCount: number } | { success: false; error: string }

const requests: { query: string; page: number; answer(answer: Answer): void }[] = []
const search = (query: string, page: number) =>
  new Promise<Answer>((answer) => requests.push({ query, page, answer }))
vi.stubGlobal('hostApi', { extension: { search } })

/**
 * The total is independent of the ids given: with pages of 20, a total of 45 means three pages,
 * even with one id.
 */
const found = (totalCount: number, ...ids: string[]): Answer => ({
  success: true,
  extensions: ids.map((id) => ({ id })),
  totalCount,
})
const shown = () => useMarket.getState().extensions.map(({ id }) => id)

beforeEach(() => {
  useMarket.setState(useMarket.getInitialState())
  requests.length = 0
})

test('searches once for fast typing, and caches the result for a while', async () => {
  vi.useFakeTimers()
  for (const query of ['g', 'gi', 'git']) changeQuery(query)
  await vi.advanceTimersByTimeAsync(400)
  expect(requests.map(({ query }) => query)).toEqual(['git'])
  requests[0]!.answer(found(1, 'a.git'))
  // The same query is answered from the cache, so the count stays at 1.
  await searchMarket()
  expect(requests).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(300_000)
  void searchMarket()
  expect(requests).toHaveLength(2)
  vi.useRealTimers()
})

test('ignores late results, whether of a search or of a further page', async () => {
  const first = searchMarket()
  requests[0]!.answer(found(45, 'a.one'))
  await first
  const page = addPage()
  useMarket.setState({ query: 'old' })
  const old = searchMarket()
  useMarket.setState({ query: 'new' })
  // Requests are now 0 for the first page, 1 for the second, 2 for "old" and 3 for "new". The
  // newest is answered first, so 1 and 2 come too late.
  const newest = searchMarket()
  requests[3]!.answer(found(1, 'a.new'))
  await newest
  requests[1]!.answer(found(45, 'a.two'))
  requests[2]!.answer(found(1, 'a.old'))
  await Promise.all([page, old])
  expect(shown()).toEqual(['a.new'])
})

test('keeps the list when a page fails to load, and tries again', async () => {
  // The empty query's first page is still cached from the test before.
  useMarket.setState({ query: 'tools' })
  const first = searchMarket()
  requests[0]!.answer(found(21, 'a.one'))
  await first
  const failing = addPage()
  requests[1]!.answer({ success: false, error: '没有网络' })
  await failing
  expect(useMarket.getState()).toMatchObject({ totalCount: 21, page: 1, isAdding: false })
  const again = addPage()
  // "a.one" comes again on page 2 and must not be listed twice.
  requests[2]!.answer(found(21, 'a.one', 'a.two'))
  await again
  expect(shown()).toEqual(['a.one', 'a.two'])
})
