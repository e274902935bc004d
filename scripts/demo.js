// `npm run demo`: opens the program with a scripted model behind it, for whoever wants to see a task without having one.
import { runBuilt } from './runBuilt.js'

await runBuilt('test/demo/index.ts')
