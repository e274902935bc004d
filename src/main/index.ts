import { startProgram } from './startup'

// Only one program runs for each user-data folder; a second start shows the first one's window.
await startProgram()
