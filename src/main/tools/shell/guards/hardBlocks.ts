/** Commands that never run, whatever the folder. */
export const HARD_BLOCK_RULES: { shape: RegExp; message: string }[] = [
  { shape: /^\s*rm\s+-rf\s+\/\s*$/, message: '禁止删除根目录 /' },
  { shape: /^\s*rm\s+-rf\s+(?:~|\$HOME)\s*$/, message: '禁止删除用户主目录 ~' },
  { shape: /:\s*\(\s*\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;\s*:/, message: '禁止 Fork 炸弹' },
  { shape: /^\s*dd\s+if=/, message: '禁止 dd 命令' },
]
