import { useEffect } from 'react'
import { create } from 'zustand'

/** Requested icons by address; empty while loading, or when there is none. */
const useIcons = create<Record<string, string>>()(() => ({}))

/** Returns a site's icon once it is loaded. `icon` is its address, if the source contains one. */
export function useSiteIcon(host: string, icon?: string): { src: string; onError(): void } | undefined {
  const address = icon || (host && `https://${host}/favicon.ico`)
  const src = useIcons((icons) => icons[address])
  useEffect(() => {
    if (!address || address in useIcons.getState()) return
    const keep = (src: string) => useIcons.setState({ [address]: src })
    keep('')
    // The main process loads the icon, because the page would send cookies with the request.
    hostApi.preview.readSiteIcon(address).then(keep, () => {})
  }, [address])
  return src ? { src, onError: () => useIcons.setState({ [address]: '' }) } : undefined
}
