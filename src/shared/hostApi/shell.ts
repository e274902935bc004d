/** An error report that a page or the main process sends to the cloud service. */
export interface ClientErrorReport {
  level?: 'warn' | 'error'
  source?: string
  scope?: string
  message: string
  stack?: string | null
  meta?: Record<string, unknown>
}

export interface LogApi {
  /** Adds a line to the start-up log. */
  report(level: string, message: string): Promise<void>
}

export interface AppSettingsApi {
  getLoginItem(): Promise<boolean>
  setLoginItem(enabled: boolean): Promise<boolean>
  setProxy(rules: string): Promise<boolean>
  getSandbox(): Promise<SandboxState>
  setSandbox(isOn: boolean): Promise<SandboxState>
}

/** Whether commands of the agent run in a sandbox that limits them to the task's folders. */
export interface SandboxState {
  /** False when the operating system offers no sandbox. */
  isAvailable: boolean
  isOn: boolean
}

export interface UpdaterApi {
  /** Looks for a new version. "off" means that no update feed is configured. */
  check(): Promise<{ state: 'off' | 'current' | 'available'; version?: string }>
}
