/** Addresses outside the program. Whoever distributes it sets them here; an empty one switches its feature off. */
export const deployment = {
  /** Mirror for package installs of the agent that name no registry and find none configured. */
  mirrorRegistryUrl: '',
  /** Where plugins are searched; the one that npm is set to when empty. */
  pluginRegistryUrl: '',
  /** Where extensions of the editor are searched, unless `QUORVEL_EXTENSION_GALLERY` names another gallery. */
  extensionGalleryUrl: '',
  /** For Python packages: an index that the user is offered when an install hangs. */
  pypiMirrorUrl: '',
  /** Put before an address of GitHub that can't be cloned; ends in "/". */
  gitCloneProxy: '',
  updateFeedUrl: '',
  /** Where images are generated, unless `OPENAI_BASE_URL` names another service of that kind. */
  imageApiBaseUrl: 'https://api.openai.com/v1',
  /** Where texts are embedded for the knowledge base, unless `QUORVEL_EMBEDDING_BASE_URL` names another service. */
  embeddingApiBaseUrl: 'https://api.openai.com/v1',
  /** Services that draw the diagrams of documents where this machine can't; they are sent the diagrams' text. */
  diagramServiceUrl: '',
  secondDiagramServiceUrl: '',
}

/** Paths of the cloud service that only the main process asks. */
export const cloudPaths = {
  /** POST {taskId} takes a slot, DELETE on `/<taskId>` gives it back. */
  taskSlots: '/api/tasks/slots',
  /** POST {taskId, title}. */
  settleTask: '/api/tasks/settle',
  /** POST begins a fresh hosted conversation. */
  conversations: '/api/deepseek/conversations',
  /** Chat completions of the hosted models. */
  deepseekChat: '/api/deepseek/chat/completions',
  glmChat: '/api/glm/chat/completions',
  agnesChat: '/api/agnes/chat/completions',
}
