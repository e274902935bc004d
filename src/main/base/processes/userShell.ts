const usualShell = process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash'

/** The shell that runs the user's commands. */
export const USER_SHELL =
  process.platform === 'win32' ? process.env.ComSpec || 'cmd.exe' : process.env.SHELL || usualShell
