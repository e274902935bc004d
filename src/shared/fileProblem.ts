const problems: Record<string, string> = {
  EACCES: '没有权限',
  EBUSY: '正被其他程序使用',
  EDQUOT: '磁盘空间已用完',
  EEXIST: '已存在同名的文件或目录',
  EIO: '磁盘读写出错',
  EISDIR: '这是目录，不是文件',
  ELOOP: '链接绕成了圈',
  ENAMETOOLONG: '名称过长',
  ENOENT: '文件或目录不存在',
  ENOSPC: '磁盘已满',
  ENOTDIR: '上级不是目录',
  ENOTEMPTY: '目录不是空的',
  EPERM: '没有权限',
  EROFS: '磁盘是只读的',
}

/** Returns a Chinese message for a file system error, or undefined for any other error. */
export function fileProblem(error: Error): string | undefined {
  const {
    code = '',
    path,
    syscall = '',
  } = error as Error & { code?: string; path?: string; syscall?: string }
  const isOfFile =
    path === undefined ? ['read', 'write', 'fsync', 'close'].includes(syscall) : !/^spawn/.test(syscall)
  if (!isOfFile || !problems[code]) return undefined
  if (path === undefined) return problems[code]
  // Windows gives the same error if another program has opened the file, or one in the folder.
  const mayBeInUse = code === 'EPERM' && /^(?:[a-z]:)?\\/i.test(path)
  return `${problems[code]}${mayBeInUse ? '，或正被其他程序使用' : ''}：${path}`
}
