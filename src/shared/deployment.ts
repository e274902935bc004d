/**
 * Addresses of external services. A distributor of the program sets them here; an empty address turns the feature off.
 */
export const deployment = {
  /**
   * Package registry mirror for the agent's installs, used when neither the command nor the user's configuration names
   * a registry.
   */
  mirrorRegistryUrl: '',
  /** Registry in which plugins are searched. When empty, npm's configured registry is used. */
  pluginRegistryUrl: '',
  /** Gallery in which editor extensions are searched, unless `QUORVEL_EXTENSION_GALLERY` names another one. */
  extensionGalleryUrl: '',
  /** Python package index that is offered to the user when an install hangs. */
  pypiMirrorUrl: '',
  /** Prefix for GitHub addresses that can't be cloned directly; ends in "/". */
  gitCloneProxy: '',
  updateFeedUrl: '',
  /** API for image generation, unless `OPENAI_BASE_URL` names another compatible service. */
  imageApiBaseUrl: 'https://api.openai.com/v1',
  /** API that computes embeddings for the knowledge base, unless `QUORVEL_EMBEDDING_BASE_URL` names another service. */
  embeddingApiBaseUrl: 'https://api.openai.com/v1',
  /** Services that render the diagrams in documents when this machine can't. The diagram's source is sent to them. */
  diagramServiceUrl: '',
  secondDiagramServiceUrl: '',
}

/** Paths of the cloud service that only the main process requests. */
export const cloudPaths = {
  /** POST {taskId} takes a slot, DELETE on `/<taskId>` gives it back. */
  taskSlots: '/api/tasks/slots',
  /** POST {taskId, title}. */
  settleTask: '/api/tasks/settle',
  /** POST starts a new hosted conversation. */
  conversations: '/api/deepseek/conversations',
  /** Chat completions of the hosted models. */
  deepseekChat: '/api/deepseek/chat/completions',
  glmChat: '/api/glm/chat/completions',
  agnesChat: '/api/agnes/chat/completions',
}
