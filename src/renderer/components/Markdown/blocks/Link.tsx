import type { ReactNode } from 'react'
import { isSafeAddress } from '../reading/isSafeAddress'

/** Opens outside the program; what may not be opened shows its words only. */
export function Link({ address, children }: { address: string; children: ReactNode }) {
  if (!isSafeAddress(address)) return <span>{children}</span>
  return (
    <a href={address} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}
