const usualShell = process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash'

/** Reads the user's command lines. */
export const USER_SHELL =
  process.platform === 'win32' ? process.env.ComSpec || 'cmd.exe' : process.env.SHELL || usualShell
