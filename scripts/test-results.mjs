// What `npm test` needs of a run, as a reporter of the test runner: how many tests passed, and what failed.

import { writeFileSync } from 'node:fs'

export default class TestResults {
  onTestRunEnd(files, errors, end) {
    const tests = files.flatMap(file => [...file.children.allTests()])
    const count = state => tests.filter(test => test.result().state === state).length
    const failed = [...new Set(files.filter(file => !file.ok()).map(({ moduleId }) => moduleId))]
    // Nobody can tell which file an error outside of all tests belongs to, nor what a run that was ended early (--bail) would have found.
    const isAll = errors.length === 0 && end !== 'interrupted'
    const results = {
      passed: count('passed'),
      failed: count('failed'),
      skipped: count('skipped'),
      /** The files that are all that is wrong, so a second try can disprove it. */
      again: isAll ? failed : [],
    }
    writeFileSync(process.env.PLOVIN_TEST_RESULTS, JSON.stringify(results))
  }
}
