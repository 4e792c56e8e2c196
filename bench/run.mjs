// Runs a measurement: `node bench/run.mjs services`.

import { join } from 'node:path'
import { runnerImport } from 'vite'

const [, , name = ''] = process.argv
await runnerImport(join(import.meta.dirname, `${name}.ts`))
