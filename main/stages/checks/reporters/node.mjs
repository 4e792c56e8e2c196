// Reports the results of `node --test`. As a reporter for that, it prints nothing itself.

import { existsSync, readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { save, textOf } from './save.cjs'

const tests = []
const errors = []
/** Test files that have ended without an error. */
const endedFiles = new Set()
/** Files that have reported at least one test. */
const filesWithTests = new Set()
/** What each file has printed as errors, as far as `LONGEST_OUTPUT` goes. */
const errorOutputs = new Map()
/** In characters. The end counts. */
const LONGEST_OUTPUT = 4000
/** False: another program may still end this one, which then hasn't run all tests. With "--test-force-exit", nobody waits for a reporter. */
let isDone = process.execArgv.includes('--test-force-exit')

// This is written when the process exits, since not all runs wait for a reporter to end.
process.on('exit', () => {
  const runsOnlySome = process.execArgv.some(arg => /^--test-(?:only|name-pattern|skip-pattern)/.test(arg))
  for (const file of runsOnlySome ? [] : endedFiles) {
    // A test may have made test files of its own, and removed them again.
    const status = !filesWithTests.has(file) && existsSync(file) && statusOf(readFileSync(file, 'utf8'))
    if (status) tests.push({ file, fullName: basename(file), status, failureMessages: [] })
  }
  save(tests, errors, {
    isDone,
    // Later versions don't name the tests that weren't picked.
    isOnly: process.execArgv.includes('--test-only'),
  })
})

const COMMENT = /\/\*[\s\S]*?\*\/|^\s*\/\/.*$/gm

/**
 * The result of a file that has reported no test. Without "node:test", the whole file is a test, if it does anything. With it, the file may have
 * tests that were never run, because the tested code has ended the process. Otherwise it only has helpers for other tests, and no result.
 */
function statusOf(text) {
  if (!text.includes('node:test')) return text.replace(COMMENT, '').trim() && 'passed'
  const hasTests = /^(?:await )?(?:test|it|describe|suite)\b[.(]/m.test(text)
  return hasTests && 'lost'
}

export default async function* (source) {
  for await (const { type, data } of source) {
    if (type === 'test:stderr') {
      const earlier = errorOutputs.get(data.file) ?? ''
      errorOutputs.set(data.file, (earlier + data.message).slice(-LONGEST_OUTPUT))
    }
    if (type === 'test:pass' || type === 'test:fail') add(type === 'test:pass', data)
  }
  isDone = true
  yield ''
}

function add(hasPassed, { file, name, line, skip, todo, details }) {
  const { error, type } = details ?? {}
  const isFile = file !== undefined && resolve(name) === file
  if (!isFile) filesWithTests.add(file)
  else if (hasPassed) return endedFiles.add(file)
  // The failed tests in this group are reported themselves.
  if (error?.failureType === 'subtestsFailed') return
  const isSkipped = skip !== undefined || todo !== undefined
  const message = error && textOf(error.cause ?? error)
  const result = hasPassed ? 'passed' : 'failed'
  // A file may fail for what it does outside of its tests, and a suite for what it does around them.
  if ((isFile || type === 'suite') && !hasPassed && !isSkipped) {
    errors.push({ file, message: (isFile && errorOutputs.get(file)) || message })
  } else if (type !== 'suite') {
    tests.push({
      file,
      fullName: name,
      location: { line },
      status: isSkipped ? 'pending' : result,
      failureMessages: message ? [message] : [],
    })
  }
}
