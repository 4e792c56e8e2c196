// Reports Jest's results. Jest loads this as its "testResultsProcessor", which leaves the product's own reporters as they are.

const { endSoon, save } = require('./save.cjs')

module.exports = results => {
  const tests = []
  const errors = []
  for (const { testFilePath: file, failureMessage, testResults } of results.testResults) {
    if (failureMessage && !testResults.some(({ status }) => status === 'failed')) {
      errors.push({ file, message: failureMessage })
    }
    for (const { fullName, status, failureMessages, location } of testResults) {
      tests.push({ file, fullName, status, failureMessages, location })
    }
  }
  save(tests, errors, { isDone: !results.wasInterrupted })
  // By now the product's own teardown has run, too.
  endSoon()
  return results
}
