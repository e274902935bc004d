import { sameOrigin } from './addresses'

/**
 * The address of the cloud service, and the key of this installation. Set at the program's start, so read the values
 * only when you need them.
 */
export const serverConfig = {
  SERVER_URL: '',
  EXTERNAL_API_KEY: '',
  /**
   * The cloud service is the program's built-in one for this machine. It can't send messages, sell credits or sign in
   * by WeChat.
   */
  IS_PRIVATE: false,
  /** The cloud service runs inside the program. */
  IS_BUILT_IN: false,
}

/** Returns whether an address belongs to the cloud service. Only then may the token and key be sent to it. */
export const isCloudAddress = (url: string): boolean => sameOrigin(url, serverConfig.SERVER_URL)
