import react from '@vitejs/plugin-react'
import { configDefaults, defineConfig } from 'vitest/config'

const shared = { plugins: [react()] }
const limits = { testTimeout: 60_000, hookTimeout: 120_000 }

/** Their commands and hooks are written for `sh`, and their files have rights and names that Windows doesn't know. */
const forPosix = [
  'src/main/tools/commands/guards/gitLoss.test.ts',
  'src/main/tools/commands/reach/reachOf.test.ts',
  'src/main/tools/commands/sandbox/findNeededAccess.test.ts',
  'src/main/workspace/history/ChangeTracker.test.ts',
  'src/main/workspace/snapshots/SnapshotFolders.test.ts',
  'src/main/workspace/trust/trust.test.ts',
]

export default defineConfig({
  test: {
    projects: [
      {
        ...shared,
        test: {
          ...limits,
          name: 'units',
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: [...configDefaults.exclude, ...(process.platform === 'win32' ? forPosix : [])],
          setupFiles: ['src/testHome.ts', ...(process.platform === 'win32' ? ['src/testOnWindows.ts'] : [])],
          sequence: { groupOrder: 0 },
        },
      },
      {
        ...shared,
        // Each starts the real program with its browser: a few at a time leave one another room.
        test: {
          ...limits,
          name: 'program',
          include: ['test/**/*.test.ts'],
          setupFiles: ['test/endPrograms.ts'],
          // A busy machine takes its time. Each single step has its own limit, and says what it waited for.
          testTimeout: 240_000,
          expect: { poll: { timeout: 10_000 } },
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
