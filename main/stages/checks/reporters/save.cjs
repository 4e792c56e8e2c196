// Completes the report that `load.cjs` has begun. All runners' have the form of Jest's: files with their tests.

const { readFileSync, writeFileSync } = require('node:fs')
const { inspect } = require('node:util')

/** Tests may replace the whole environment. */
const path = process.env.PLOVIN_REPORT

/** `tests`: { file, fullName, status, failureMessages }. `errors` belong to no test; those with a file kept that from running. */
exports.save = (tests, errors = [], more = {}) => {
  const files = new Map()
  const fileOf = name => {
    if (!files.has(name)) files.set(name, { name, status: 'passed', message: '', assertionResults: [] })
    return files.get(name)
  }
  for (const { file, ...test } of tests) {
    const of = fileOf(file ?? '')
    of.assertionResults.push(test)
    if (test.status === 'failed') of.status = 'failed'
  }
  for (const { file, message } of errors) {
    if (file) Object.assign(fileOf(file), { status: 'failed', message: message ?? '' })
  }
  const report = {
    ...JSON.parse(readFileSync(path, 'utf8')),
    testResults: [...files.values()],
    errors: errors.flatMap(({ file, message }) => (file ? [] : [message ?? ''])),
    isDone: true,
    ...more,
  }
  writeFileSync(path, JSON.stringify(report))
}

/** A refused connection to "localhost" has its reasons inside: one for each address. Products throw anything, and put anything there. */
exports.textOf = error =>
  error &&
  [error.stack || error.message || error.code || inspect(error)]
    .concat([error.errors].flat().map(each => each?.message ?? []))
    .concat(error.cause?.message ? `Caused by: ${error.cause.message}` : [])
    .flat()
    .join('\n')
