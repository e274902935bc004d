/** A tool's risk level; unknown tools count as "high". */
export type SecurityLevel = 'low' | 'medium' | 'high'

/**
 * The part of JSON Schema that the program's own tools use. Further keywords from MCP servers are passed on unchanged.
 */
export interface JsonSchema {
  type?: string | string[]
  description?: string
  properties?: Record<string, JsonSchema>
  required?: string[]
  items?: JsonSchema
  enum?: unknown[]
  /** With 0, a required text may be empty. */
  minLength?: number
  /** Examples of a call's arguments. */
  examples?: unknown[]
  [keyword: string]: unknown
}

/** The icons that tools can use. The page defines them in `theme/icons.ts`. */
type ToolIcon =
  | 'BookOpen'
  | 'FileSpreadsheet'
  | 'FileText'
  | 'Folder'
  | 'Globe'
  | 'Image'
  | 'Presentation'
  | 'Puzzle'
  | 'Search'
  | 'Settings2'
  | 'SquarePen'
  | 'Terminal'
  | 'Trash2'

/** How the page labels a tool's calls. */
export interface ToolDisplay {
  icon: ToolIcon
  /** The action, such as "写入". The file, command or address is shown after it. */
  label: string
}

export interface ToolListEntry {
  name: string
  display?: ToolDisplay
  description: string
  securityLevel: SecurityLevel
  inputSchema: JsonSchema
  /** The tool is also offered to agents that may use only some tools. */
  isAlwaysOffered?: boolean
}
