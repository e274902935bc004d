/** Most of the time goes by while the disk writes. */
const mostAtOnce = 8

/** Puts many files back, side by side. Answers those with which `undo` did not work. */
export async function undoEach<Item>(
  items: readonly Item[],
  undo: (item: Item) => Promise<boolean>,
): Promise<Item[]> {
  const failed = new Set<Item>()
  const waiting = items.values()
  const work = async () => {
    for (const item of waiting) if (!(await undo(item))) failed.add(item)
  }
  await Promise.all(Array.from({ length: mostAtOnce }, work))
  // A folder may have stood where a file was, until what lay in it had gone.
  for (const item of failed) if (await undo(item)) failed.delete(item)
  return items.filter((item) => failed.has(item))
}
