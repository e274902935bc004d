export interface Limits {
  /** If a folder has more files, only the paths that a command names are recorded. */
  folderFiles: number
  /** If a folder has more bytes, only as many files are copied as fit into this number, the smallest first. */
  folderBytes: number
  /** Such a folder is copied in steps of this size before the first command, so that none has to wait for long. */
  stepBytes: number
  /** If a command names them, files up to this size are copied even if the disk is nearly full. */
  smallBytes: number
  /** Larger files are never copied. */
  fileBytes: number
  /** The maximum size of all copies and of the files that an undo has replaced. */
  storeBytes: number
  /** The disk space that always stays free. */
  spareBytes: number
}

export const usualLimits: Limits = {
  folderFiles: 100_000,
  folderBytes: 2_000_000_000,
  stepBytes: 50_000_000,
  smallBytes: 1_000_000,
  fileBytes: 50_000_000,
  storeBytes: 5_000_000_000,
  spareBytes: 500_000_000,
}
