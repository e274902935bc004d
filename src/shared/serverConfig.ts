/** Where the cloud service is and how this installation names itself to it. Read it when it is used: it is set at start. */
export const serverConfig = {
  SERVER_URL: '',
  EXTERNAL_API_KEY: '',
  /** It is the program's own, for this machine alone: it sends no messages, sells nothing and knows no WeChat. */
  IS_PRIVATE: false,
}

/** Whether an address lies on the cloud service, and may therefore be given its token and key. */
export function isCloudAddress(url: string): boolean {
  try {
    return serverConfig.SERVER_URL !== '' && new URL(url).origin === new URL(serverConfig.SERVER_URL).origin
  } catch {
    return false
  }
}
