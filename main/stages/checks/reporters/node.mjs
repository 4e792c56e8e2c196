// A reporter for `node --test` that prints nothing.

import { resolve } from 'node:path'
import { save, textOf } from './save.cjs'

const tests = []
const errors = []
/** By file. */
const printed = new Map()
const LAST_PRINTED = 4000

// Where the run is forced to end, nobody waits for the last events.
process.on('exit', () =>
  save(tests, errors, {
    measures: process.execArgv.includes('--experimental-test-coverage'),
    // Later versions don't name the tests that weren't picked.
    isOnly: process.execArgv.includes('--test-only'),
  }),
)

export default async function* (source) {
  for await (const { type, data } of source) {
    if (type === 'test:stderr')
      printed.set(data.file, ((printed.get(data.file) ?? '') + data.message).slice(-LAST_PRINTED))
    if (type === 'test:pass' || type === 'test:fail') add(type === 'test:pass', data)
  }
  yield ''
}

function add(hasPassed, { file, name, line, skip, todo, details }) {
  const { error, type } = details ?? {}
  // The tests below it tell of that themselves.
  if (error?.failureType === 'subtestsFailed') return
  const isLeft = skip !== undefined || todo !== undefined
  const message = error && textOf(error.cause ?? error)
  const isFile = file !== undefined && resolve(name) === file
  // A file may fail for what it does outside of its tests, and a suite for what it does around them.
  if ((isFile || type === 'suite') && !hasPassed && !isLeft)
    errors.push({ file, message: (isFile && printed.get(file)) || message })
  else if (type !== 'suite')
    tests.push({
      ...{ file, fullName: name, location: { line } },
      status: isLeft ? 'pending' : hasPassed ? 'passed' : 'failed',
      failureMessages: message ? [message] : [],
    })
}
