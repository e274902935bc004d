import { useSiteIcon } from './useSiteIcon'

/** A site's icon. When there is none, nothing is drawn. */
export function FaviconImage({ domain, icon }: { domain: string; icon?: string }) {
  const picture = useSiteIcon(domain, icon)
  return picture && <img {...picture} alt="" />
}
