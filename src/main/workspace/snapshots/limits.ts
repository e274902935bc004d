/** An undo is possible for 14 days. */
export const longestKept = 14 * 86_400_000

export interface Limits {
  /** Of a folder with more only what a command names is looked at. */
  folderFiles: number
  /** A folder with more is not copied whole. */
  folderBytes: number
  /** Of such a folder, files up to this size are copied all the same. */
  smallBytes: number
  /** Larger files are never copied. */
  fileBytes: number
  /** All copies together, and what undoing has replaced. */
  storeBytes: number
  /** How much of the disk stays free for others. */
  spareBytes: number
}

export const usualLimits: Limits = {
  folderFiles: 100_000,
  folderBytes: 2_000_000_000,
  smallBytes: 1_000_000,
  fileBytes: 50_000_000,
  storeBytes: 5_000_000_000,
  spareBytes: 500_000_000,
}
