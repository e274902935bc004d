import { create } from 'zustand'
import type { GalleryExtension } from '../../../../../shared/hostApi/extension'
import { searchGallery } from './gallery'

const PAGE_SIZE = 20
/** The delay between the last key press and the search. */
const PAUSE_MS = 400

interface Market {
  query: string
  extensions: GalleryExtension[]
  totalCount: number
  /** The last page that has been loaded. */
  page: number
  isSearching: boolean
  isAdding: boolean
  /** Why the search failed. */
  problem?: string
}

/** The gallery's results for the query, as far as they have been loaded. */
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
/** The number of the latest search. Results of earlier ones are ignored. */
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
  const result = await searchGallery(useMarket.getState().query.trim(), 1, PAGE_SIZE)
  if (search !== searches) return
  const { extensions, totalCount } = result.success ? result : { extensions: [], totalCount: 0 }
  const problem = result.success ? undefined : result.error
  useMarket.setState({ extensions, totalCount, problem, page: 1, isSearching: false })
}

/** Loads the next page. If that fails, the next scroll tries again. */
export async function addPage(): Promise<void> {
  const market = useMarket.getState()
  if (market.isSearching || market.isAdding || !hasMore(market)) return
  const search = searches
  const page = market.page + 1
  useMarket.setState({ isAdding: true })
  const result = await searchGallery(market.query.trim(), page, PAGE_SIZE)
  if (search !== searches) return
  useMarket.setState({ isAdding: false })
  if (!result.success || result.extensions.length === 0) return
  // The order may have changed since the last page, so an extension may appear twice.
  const isNew = ({ id }: GalleryExtension) => !market.extensions.some((known) => known.id === id)
  const extensions = [...market.extensions, ...result.extensions.filter(isNew)]
  useMarket.setState({ extensions, page, totalCount: result.totalCount })
}
