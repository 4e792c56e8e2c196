// Writes the results into the report that `load.cjs` has begun. All reports have the form of Jest's: a list of files with their tests.

const { readFileSync, writeFileSync } = require('node:fs')
const { inspect } = require('node:util')

/** Read at the start, since tests may replace the whole environment. */
const path = process.env.PLOVIN_REPORT

/**
 * `tests` are like { file, fullName, status, failureMessages }. `errors` belong to no test: with a file, they have kept that from running.
 * `more` has further fields of the report.
 */
exports.save = (tests, errors = [], more = {}) => {
  const files = new Map()
  const fileOf = name => {
    if (!files.has(name)) files.set(name, { name, status: 'passed', message: '', assertionResults: [] })
    return files.get(name)
  }
  for (const { file, ...test } of tests) {
    const result = fileOf(file ?? '')
    result.assertionResults.push(test)
    if (test.status === 'failed') result.status = 'failed'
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

/**
 * The text of whatever a test has thrown, with its reasons. A refused connection to "localhost" has one for each address in `errors`. Products
 * may throw anything, and put anything into these fields.
 */
exports.textOf = error =>
  error &&
  [error.stack || error.message || error.code || inspect(error)]
    .concat([error.errors].flat().map(each => each?.message ?? []))
    .concat(error.cause?.message ? `Caused by: ${error.cause.message}` : [])
    .flat()
    .join('\n')

/** In milliseconds */
const WAITS_FOR_REST = 10_000

/**
 * Ends the process with its own exit code if something still keeps it from ending after its last test, as a server that a test has left open.
 * Until then, whatever is thrown there counts.
 */
exports.endSoon = () => {
  setTimeout(() => {
    console.error('The tests are done, but something is still open, as a server or a timer. Ended.')
    process.exit()
  }, WAITS_FOR_REST).unref()
}
