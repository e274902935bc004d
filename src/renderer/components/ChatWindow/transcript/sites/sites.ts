const AVATAR_COLORS = [
  ...['#4A90D9', '#E8734A', '#50B86C', '#9B59B6', '#F1C40F'],
  ...['#1ABC9C', '#E74C3C', '#3498DB', '#2ECC71', '#E67E22'],
]

export const urlHostname = (address: string): string => URL.parse(address)?.hostname ?? ''

export const displayDomain = (address: string): string =>
  URL.canParse(address) ? withoutWww(urlHostname(address)) : address

const withoutWww = (domain: string) => domain.replace(/^www\./, '')

/** Returns a colour for a site, always the same one. */
export function domainColor(domain: string): string {
  const name = withoutWww(domain)
  let hash = 0
  // The hash stays a 32-bit integer and may be negative, hence Math.abs below. For "ab" it is 97 *
  // 31 + 98 = 3105, which selects colour 5.
  for (let at = 0; at < name.length; at++) hash = (Math.imul(hash, 31) + name.charCodeAt(at)) | 0
  return AVATAR_COLORS[Math.abs(hash) % AVATAR_COLORS.length]!
}

export const domainInitial = (domain: string): string => withoutWww(domain).charAt(0).toUpperCase() || '?'
