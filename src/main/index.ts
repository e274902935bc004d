import '../../scripts/nodeVersion.js'

// Old Node versions can't load the rest of the program, nor parse a top-level `await`, so import it only after the
// version check.
import('./startup')
  .then(({ startProgram }) => startProgram())
  .catch((error: unknown) => {
    console.error(error)
    process.exit(1)
  })
