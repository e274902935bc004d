import { runProgram } from '../../base/processes/childProcess'

/** One key in the system's credential store. Both methods reject if there is no store or it is locked. */
interface SystemKey {
  read(): Promise<string | undefined>
  write(key: string): Promise<void>
}

/** The system may ask the user for a password. The program works without the key until then. */
const unlockMs = 10 * 60_000

export function systemKey(folder: string): SystemKey {
  return process.platform === 'linux' ? secretService(folder) : nativeStore(folder)
}

function nativeStore(folder: string): SystemKey {
  const entry = import('@napi-rs/keyring').then(({ AsyncEntry }) => new AsyncEntry('Quorvel', folder))
  return {
    read: async () => (await (await entry).getPassword()) ?? undefined,
    write: async (key) => (await entry).setPassword(key),
  }
}

/** Uses the desktop's own client, because the library above may use a kernel keyring that is lost at every restart. */
function secretService(folder: string): SystemKey {
  const attributes = ['application', 'quorvel', 'folder', folder]
  const call = async (args: string[], input?: string) => {
    if (!process.env.DBUS_SESSION_BUS_ADDRESS) throw new Error('no desktop session')
    return runProgram('secret-tool', args, { input, timeoutMs: unlockMs })
  }
  return {
    async read() {
      const { exitCode, stdout, stderr } = await call(['lookup', ...attributes])
      if (exitCode === 0) return stdout.trim() || undefined
      if (stderr.trim() === '' && exitCode === 1) return undefined // this result means that nothing is stored
      throw new Error(stderr)
    },
    async write(key) {
      const { exitCode, stderr } = await call(['store', '--label=Quorvel', ...attributes], key)
      if (exitCode !== 0) throw new Error(stderr)
    },
  }
}
