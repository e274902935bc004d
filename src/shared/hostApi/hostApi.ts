import type { Unsubscribe } from '../result'
import type { AccountApi, BillingApi } from './account'
import type { AgentApi } from './agent'
import type { AgentFilesApi } from './agentFiles'
import type { AgentManagerApi } from './agentManager'
import type { ArtifactApi, DocxApi } from './artifact'
import type { ChatApi, DeepseekApi } from './chat'
import type { ConversationsApi } from './conversations'
import type { DatabaseApi } from './database'
import type { DebugApi } from './debug'
import type { DesktopApi } from './desktop'
import type { EditorApi } from './editor'
import type { ExtensionApi } from './extension'
import type { FileApi } from './file'
import type { FsBridgeApi } from './fsBridge'
import type { GitApi } from './git'
import type { KnowledgeApi } from './knowledge'
import type { LspApi } from './lsp'
import type { McpApi } from './mcp'
import type { MemoryApi } from './memory'
import type { ModelsApi } from './models'
import type { PluginsApi } from './plugin'
import type { PreviewApi, PreviewBrowserApi } from './preview'
import type { ProtectedStorageApi } from './protectedStorage'
import type { PtyApi, SystemApi } from './pty'
import type { RunApi } from './run'
import type { ServerAuthApi, WechatApi } from './cloud'
import type { AppSettingsApi, ClientErrorReport, LogApi, UpdaterApi } from './shell'
import type { SkillsApi } from './skills'
import type { ToolsApi } from './tools'
import type { MenuApi, WindowApi } from './window'
import type { WorkflowApi } from './workflow'
import type { WorkspaceApi } from './workspace'

/** Everything that the main process offers to a page. Each namespace is implemented by the feature that owns it. */
export interface HostApi extends HostFacts {
  /** Returns the path of a file that was dropped on the page, or null in a browser that the program didn't start. */
  pathOfFile(file: File): Promise<string | null>
  reportError(report: ClientErrorReport): Promise<{ success: true }>
  account: AccountApi
  agent: AgentApi
  agentFiles: AgentFilesApi
  agentManager: AgentManagerApi
  appSettings: AppSettingsApi
  artifact: ArtifactApi
  billing: BillingApi
  chat: ChatApi
  conversations: ConversationsApi
  database: DatabaseApi
  debug: DebugApi
  deepseek: DeepseekApi
  desktop: DesktopApi
  docx: DocxApi
  editor: EditorApi
  extension: ExtensionApi
  file: FileApi
  fsBridge: FsBridgeApi
  git: GitApi
  knowledge: KnowledgeApi
  log: LogApi
  lsp: LspApi
  mcp: McpApi
  memory: MemoryApi
  menu: MenuApi
  models: ModelsApi
  plugin: PluginsApi
  preview: PreviewApi
  previewBrowser: PreviewBrowserApi
  protectedStorage: ProtectedStorageApi
  pty: PtyApi
  run: RunApi
  serverAuth: ServerAuthApi
  skills: SkillsApi
  system: SystemApi
  tools: ToolsApi
  updater: UpdaterApi
  wechat: WechatApi
  window: WindowApi
  workflow: WorkflowApi
  workspace: WorkspaceApi
}

/** Values that a page can read without a call, before its first script runs. */
export interface HostFacts {
  platform: string
  versions: { app: string; runtime: string; desktopShell: string }
  serverConfig: { SERVER_URL: string; EXTERNAL_API_KEY: string; IS_PRIVATE?: boolean; IS_BUILT_IN?: boolean }
  hasAgentsPage: boolean
}

/** Members named `on…` subscribe to an event; all others are operations. */
type EventName = `on${Capitalize<string>}`

/** The handlers that the main process must provide: one for every operation. */
export type Handlers<Api> = Api extends (...args: never[]) => unknown
  ? (...args: Parameters<Api>) => Awaited<ReturnType<Api>> | Promise<Awaited<ReturnType<Api>>>
  : { [Name in keyof Api as Name extends EventName ? never : Name]: Handlers<Api[Name]> }

/** The handlers that one feature provides for a namespace that several features share. */
export type PartOf<Name extends keyof HostApi> = Partial<Handlers<HostApi[Name]>>

export type Events<Api> = {
  [Name in keyof Api as Name extends EventName ? Name : never]: EventValues<Api[Name]>
}
type EventValues<Subscribe> = Subscribe extends (listener: (...values: infer Sent) => void) => Unsubscribe
  ? Sent
  : never
