// A reporter of the test runner. It writes down what `npm test` needs to know of a run: how many tests passed, and which
// files are worth a second try.

import { writeFileSync } from 'node:fs'

export default class TestResults {
  /** `errors` are those that happened outside of all tests. */
  onTestRunEnd(files, errors, reason) {
    const tests = files.flatMap(file => [...file.children.allTests()])
    const countIn = state => tests.filter(test => test.result().state === state).length

    // A file comes once for each project that it is tested in.
    const failedPaths = [...new Set(files.filter(file => !file.ok()).map(file => file.moduleId))]
    // Nobody can tell which file caused an error outside of all tests, nor what a run that was ended early by --bail would
    // have found. Then a second try of the failed files would prove nothing.
    const isEveryFailureKnown = errors.length === 0 && reason !== 'interrupted'

    const results = {
      passed: countIn('passed'),
      failed: countIn('failed'),
      skipped: countIn('skipped'),
      again: isEveryFailureKnown ? failedPaths : [],
    }
    writeFileSync(process.env.PLOVIN_TEST_RESULTS, JSON.stringify(results))
  }
}
