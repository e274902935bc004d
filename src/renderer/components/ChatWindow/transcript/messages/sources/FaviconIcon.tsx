import { domainColor, domainInitial, urlHostname } from '../../sites/sites'
import { useSiteIcon } from '../../sites/useSiteIcon'

/** A site's icon, or the first letter of its name. `src` is the icon that came with the source, if any. */
export function FaviconIcon({ src, url }: { src?: string; url: string }) {
  const host = urlHostname(url)
  const picture = useSiteIcon(host, src)
  if (picture) return <img className="site-icon" {...picture} alt="" />
  return (
    <i className="site-icon" style={host ? { background: domainColor(host) } : undefined}>
      {host && domainInitial(host)}
    </i>
  )
}
