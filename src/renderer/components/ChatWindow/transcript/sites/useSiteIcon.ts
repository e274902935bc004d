import { useEffect } from 'react'
import { create } from 'zustand'

/** Those that were asked for, by their address; empty when there is none, or not yet. */
const useIcons = create<Record<string, string>>()(() => ({}))

/** A site's icon once it is there. `icon`: where it lies, when the source tells. */
export function useSiteIcon(host: string, icon?: string): { src: string; onError(): void } | undefined {
  const address = icon || (host && `https://${host}/favicon.ico`)
  const src = useIcons((icons) => icons[address])
  useEffect(() => {
    if (!address || address in useIcons.getState()) return
    const keep = (src: string) => useIcons.setState({ [address]: src })
    keep('')
    // A picture in the page would be asked for with cookies.
    hostApi.preview.readSiteIcon(address).then(keep, () => {})
  }, [address])
  return src ? { src, onError: () => useIcons.setState({ [address]: '' }) } : undefined
}
