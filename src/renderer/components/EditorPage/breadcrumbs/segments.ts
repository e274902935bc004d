import { parentOf, pathFrom } from '../../../fileTypes/paths'

export interface Segment {
  name: string
  path: string
  isFile: boolean
}

/**
 * Returns the segments of a path, relative to the open folder
 * if the file lies in it, else from the root of the disk.
 */
export function segmentsOf(path: string, folder: string): Segment[] {
  const way = pathFrom(folder, path) ?? path
  const names = way.split(/[\\/]/).filter(Boolean)
  const paths = names.map((_, index) => names.slice(index + 1).reduce(parentOf, path))
  return names.map((name, index) => ({ name, path: paths[index]!, isFile: index === names.length - 1 }))
}
