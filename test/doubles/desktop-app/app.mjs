// What runs when the application starts a desktop application of the tests: it stays open until somebody ends it.
// Beside itself it writes which document it was started with (`state.json`), and its process id (`pid`), by which the
// test ends it.

import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const [ownPath, document = null] = process.argv.slice(2)
const folder = dirname(ownPath)
writeFileSync(join(folder, 'state.json'), JSON.stringify({ document }))
writeFileSync(join(folder, 'pid'), String(process.pid))

// Keeps the process alive.
setInterval(() => {}, 2 ** 30)
