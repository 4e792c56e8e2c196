// Starts Vitest by its programming interface, to add our reporter to those in the product's settings. "--reporter" would replace them, and a
// later part of the script may need the files that they write.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import Ours from './vitest-reporter.mjs'

/** The folder of the product's own Vitest, and the arguments that the product's script has given it. */
const [home, ...args] = process.argv.slice(2)
const { exports } = JSON.parse(readFileSync(join(home, 'package.json'), 'utf8'))
/** The file that an entry of a package's "exports" stands for. The entry may have conditions. */
const entryOf = entry => (typeof entry === 'string' ? entry : entryOf(entry.default ?? entry.import))
const reporter = fileURLToPath(new URL('vitest-reporter.mjs', import.meta.url))
const { parseCLI, startVitest } = await import(pathToFileURL(join(home, entryOf(exports['./node']))))
if (parseCLI) {
  await start()
} else {
  // Before version 1, only Vitest's own main file can read its arguments.
  process.argv.splice(2, Infinity, ...args, '--run', '--reporter=default', `--reporter=${reporter}`)
  await import(pathToFileURL(join(home, 'vitest.mjs')))
}

async function start() {
  const { filter, options } = parseCLI(['vitest', ...args])
  options.watch = false
  options.run = true
  options.open = false
  options.bail = 0
  if (options.reporter) options.reporter = [options.reporter, reporter].flat()
  // Reporters among the arguments take the place of those in the settings. Without any, this list is added to the settings' own, and has
  // Vitest's usual reporter where they name none.
  const config = ({ test = {} }) =>
    options.reporter
      ? undefined
      : { test: { reporters: [...(test.reporters ? [] : ['default']), new Ours()] } }
  const vitest = await startVitest('test', filter, options, { plugins: [{ name: 'reports', config }] })
  await vitest?.exit()
}
