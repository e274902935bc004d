import { useState } from 'react'
import { domainColor, domainInitial, faviconUrl, publicAddress, urlHostname } from '../../sites'

/** A site's icon, or the first letter of its name. `src`: an icon that the source came with. */
export function FaviconIcon({ src, url }: { src?: string; url: string }) {
  const [isMissing, setMissing] = useState(false)
  const host = urlHostname(url)
  const address = src ? publicAddress(src) : faviconUrl(host)
  if (address && !isMissing)
    return (
      <img
        className="site-icon"
        src={address}
        alt=""
        crossOrigin="anonymous"
        referrerPolicy="no-referrer"
        loading="lazy"
        onError={() => setMissing(true)}
      />
    )
  return (
    <i className="site-icon" style={host ? { background: domainColor(host) } : undefined}>
      {host && domainInitial(host)}
    </i>
  )
}
