/**
 * Addresses outside the program. Whoever distributes it sets them here; an empty one switches its feature off.
 * The package registries are left to the machine's own configuration.
 */
export const deployment = {
  /** Mirror for package installs of the agent that name no registry and find none configured. */
  mirrorRegistryUrl: '',
  /** Registry that plugins are searched in when the user names none. */
  pluginRegistryUrl: '',
  pythonMirrorUrl: '',
  /** Put in front of the address of a repository that is hard to reach; ends in "/". */
  gitCloneProxy: '',
  /** Bases of OpenAI-compatible services, ending in their version path. */
  imageApiBaseUrl: 'https://api.openai.com/v1',
  embeddingApiBaseUrl: 'https://api.openai.com/v1',
  /** Draw diagrams that the program can't draw itself. */
  publicDiagramServiceUrl: 'https://mermaid.ink',
  secondDiagramServiceUrl: 'https://kroki.io',
  extensionGalleryUrl: 'https://marketplace.visualstudio.com',
  runtimeDownloadUrl: 'https://nodejs.org',
  /** Tells why a package manager leaves out native packages. */
  nativePackageIssueUrl: 'https://github.com/npm/cli/issues/4828',
  updateFeedUrl: '',
  issuePageUrl: '',
}

/** Paths of the cloud service that only the main process asks. */
export const cloudPaths = {
  /** POST {taskId} takes a slot, DELETE on `/<taskId>` gives it back. */
  taskSlots: '/api/tasks/slots',
  /** POST {taskId, title}. */
  settleTask: '/api/tasks/settle',
  /** GET `/<name>` answers {content}. */
  prompts: '/api/prompts',
  /** POST begins a fresh hosted conversation. */
  conversations: '/api/deepseek/conversations',
  /** Chat completions of the hosted models. */
  deepseekChat: '/api/deepseek/chat/completions',
  glmChat: '/api/glm/chat/completions',
  agnesChat: '/api/agnes/chat/completions',
}
