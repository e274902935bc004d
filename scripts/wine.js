// `npm run wine` runs the program on Windows' own Node in the emulator Wine, and plays a task there.
import { runBuilt } from './runBuilt.js'

await runBuilt('test/wine/index.ts')
