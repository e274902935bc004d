/** The browser functions that our own extension uses. They only exist in the extension, not in this process. */
declare namespace chrome {
  const windows: { create(options: { type: 'popup'; url: string }): Promise<unknown> }
  const tabs: {
    query(query: { windowId: number }): Promise<{ id: number }[]>
    setZoomSettings(tab: number, settings: { scope: 'per-origin' | 'per-tab' }): Promise<void>
    getZoom(tab: number): Promise<number>
    setZoom(tab: number, factor: number): Promise<void>
  }
  interface Offer {
    set(change: { value: boolean }): Promise<void>
  }
  const privacy: {
    services: Record<'passwordSavingEnabled' | 'autofillAddressEnabled' | 'autofillCreditCardEnabled', Offer>
  }
  const proxy: {
    settings: {
      set(change: { value: ProxyConfig; scope: 'regular' }): Promise<void>
    }
  }
  type ProxyConfig =
    | { mode: 'direct' | 'system' }
    | { mode: 'fixed_servers'; rules: { singleProxy?: ProxyServer; bypassList: string[] } }
  interface ProxyServer {
    scheme: string
    host: string
    port?: number
  }
}
