import type { Program } from './Program'

/** Programs that can delete everything on a disk. */
export const disks: readonly Program[] = [
  {
    names: `mkfs mkfs.* mke2fs mkswap blkdiscard cfdisk diskpart format format-volume clear-disk initialize-disk
      lvremove vgremove pvremove remove-partition`,
    changes: { lasting: { disk: '' } },
  },
  { names: 'wipefs', changes: { lasting: { disk: '-a|-o|--all|--offset' } } },
  { names: 'fdisk sfdisk gdisk sgdisk', changes: { lasting: { disk: '!-l !--list !-d !--dump !-p' } } },
  { names: 'parted', changes: { lasting: { disk: '!print !-l' } } },
  { names: 'cryptsetup', changes: { lasting: { disk: 'luksformat|erase|lukserase' } } },
  { names: 'zfs zpool', changes: { lasting: { disk: 'destroy|rollback' } } },
  { names: 'diskutil', changes: { lasting: { disk: 'erase*|partition*|zero*|secure*|reformat' } } },
  { names: 'hdparm', changes: { lasting: { disk: '--security-erase*' } } },
  { names: 'cipher', changes: { lasting: { disk: '/w*' } } },
]
