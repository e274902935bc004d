import { useState } from 'react'
import { faviconUrl, publicAddress } from './sites'

/** A site's icon, asked for without a word on who asks. When there is none, nothing is drawn. */
export function FaviconImage({ domain, icon }: { domain: string; icon?: string }) {
  const [isMissing, setMissing] = useState(false)
  const address = icon ? publicAddress(icon) : faviconUrl(domain)
  if (isMissing || !address) return null
  return (
    <img
      src={address}
      alt=""
      crossOrigin="anonymous"
      referrerPolicy="no-referrer"
      loading="lazy"
      onError={() => setMissing(true)}
    />
  )
}
