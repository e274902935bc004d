import { useSiteIcon } from './useSiteIcon'

/** A site's icon. Renders nothing if the site has none. */
export function FaviconImage({ domain, icon }: { domain: string; icon?: string }) {
  const picture = useSiteIcon(domain, icon)
  return picture && <img {...picture} alt="" />
}
