// A reporter for `node --test` that prints nothing.

import { existsSync, readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { save, textOf } from './save.cjs'

const tests = []
const errors = []
/** Files that have ended well, and those that have told of a test. */
const ended = new Set()
const told = new Set()
/** By file. */
const printed = new Map()
const LAST_PRINTED = 4000

// Where the run is forced to end, nobody waits for the last events.
process.on('exit', () => {
  const picks = process.execArgv.some(arg => /^--test-(?:only|name-pattern|skip-pattern)/.test(arg))
  for (const file of picks ? [] : ended) {
    // A test may have made its own files, and removed them again.
    const status = !told.has(file) && existsSync(file) && statusOf(readFileSync(file, 'utf8'))
    if (status) tests.push({ file, fullName: basename(file), status, failureMessages: [] })
  }
  save(tests, errors, {
    measures: process.execArgv.includes('--experimental-test-coverage'),
    // Later versions don't name the tests that weren't picked.
    isOnly: process.execArgv.includes('--test-only'),
  })
})

/** Of a file that has told of no test: it is one itself, or what it tests has ended it before it could. Others only help tests. */
const statusOf = text =>
  text.includes('node:test')
    ? /^(?:await )?(?:test|it|describe|suite)\b[.(]/m.test(text) && 'lost'
    : text.trim() && 'passed'

export default async function* (source) {
  for await (const { type, data } of source) {
    if (type === 'test:stderr') {
      printed.set(data.file, ((printed.get(data.file) ?? '') + data.message).slice(-LAST_PRINTED))
    }
    if (type === 'test:pass' || type === 'test:fail') add(type === 'test:pass', data)
  }
  yield ''
}

function add(hasPassed, { file, name, line, skip, todo, details }) {
  const { error, type } = details ?? {}
  const isFile = file !== undefined && resolve(name) === file
  if (!isFile) told.add(file)
  else if (hasPassed) return ended.add(file)
  // The tests below it tell of that themselves.
  if (error?.failureType === 'subtestsFailed') return
  const isLeft = skip !== undefined || todo !== undefined
  const message = error && textOf(error.cause ?? error)
  // A file may fail for what it does outside of its tests, and a suite for what it does around them.
  if ((isFile || type === 'suite') && !hasPassed && !isLeft) {
    errors.push({ file, message: (isFile && printed.get(file)) || message })
  } else if (type !== 'suite') {
    tests.push({
      file,
      fullName: name,
      location: { line },
      status: isLeft ? 'pending' : hasPassed ? 'passed' : 'failed',
      failureMessages: message ? [message] : [],
    })
  }
}
