// The application: open until somebody closes it, with the document that it was started with.

import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const [self, document = null] = process.argv.slice(2)
const folder = dirname(self)
writeFileSync(join(folder, 'state.json'), JSON.stringify({ document }))
writeFileSync(join(folder, 'pid'), String(process.pid))
setInterval(() => {}, 2 ** 30)
