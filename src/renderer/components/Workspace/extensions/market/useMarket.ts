import { create } from 'zustand'
import type { GalleryExtension } from '../../../../../shared/hostApi/extension'
import { searchGallery } from './gallery'

const PAGE_SIZE = 20
/** From the last letter to the search. */
const PAUSE_MS = 400

interface Market {
  query: string
  extensions: GalleryExtension[]
  totalCount: number
  /** The last that is in the list. */
  page: number
  isSearching: boolean
  isAdding: boolean
  /** Why there is no list. */
  problem?: string
}

/** What the gallery offers for the query, as far as it was scrolled to. */
export const useMarket = create<Market>()(() => ({
  query: '',
  extensions: [],
  totalCount: 0,
  page: 1,
  isSearching: false,
  isAdding: false,
}))

export const hasMore = ({ page, totalCount }: Market): boolean => page * PAGE_SIZE < totalCount

let timer: ReturnType<typeof setTimeout> | undefined
/** Only the last search is shown, and only pages of it are added. */
let searches = 0

export function changeQuery(query: string): void {
  useMarket.setState({ query })
  clearTimeout(timer)
  timer = setTimeout(() => void searchMarket(), PAUSE_MS)
}

export async function searchMarket(): Promise<void> {
  clearTimeout(timer)
  const search = ++searches
  useMarket.setState({ isSearching: true, isAdding: false })
  const answer = await searchGallery(useMarket.getState().query.trim(), 1, PAGE_SIZE)
  if (search !== searches) return
  const { extensions, totalCount } = answer.success ? answer : { extensions: [], totalCount: 0 }
  const problem = answer.success ? undefined : answer.error
  useMarket.setState({ extensions, totalCount, problem, page: 1, isSearching: false })
}

/** A page that doesn't come is asked for again with the next scroll. */
export async function addPage(): Promise<void> {
  const market = useMarket.getState()
  if (market.isSearching || market.isAdding || !hasMore(market)) return
  const search = searches
  const page = market.page + 1
  useMarket.setState({ isAdding: true })
  const answer = await searchGallery(market.query.trim(), page, PAGE_SIZE)
  if (search !== searches) return
  useMarket.setState({ isAdding: false })
  if (!answer.success || answer.extensions.length === 0) return
  // What was installed meanwhile moves places, and may come twice.
  const isNew = ({ id }: GalleryExtension) => !market.extensions.some((known) => known.id === id)
  const extensions = [...market.extensions, ...answer.extensions.filter(isNew)]
  useMarket.setState({ extensions, page, totalCount: answer.totalCount })
}
