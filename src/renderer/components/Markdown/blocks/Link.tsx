import type { ReactNode } from 'react'
import { isSafeAddress } from '../reading/isSafeAddress'

/** A link that opens in the user's browser. Unsafe addresses are shown as text. */
export function Link({ address, children }: { address: string; children: ReactNode }) {
  if (!isSafeAddress(address)) return <span>{children}</span>
  return (
    <a href={address} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}
