/** What a page or the main process tells the cloud service about a failure. */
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

/** Whether the system keeps what the agent runs to the task's folders. */
export interface SandboxState {
  /** False where the system has no such means. */
  isAvailable: boolean
  isOn: boolean
}

export interface UpdaterApi {
  /** "off": no update feed is set. */
  check(): Promise<{ state: 'off' | 'current' | 'available'; version?: string }>
}
