// What `npm test` needs of a run, as a reporter of the test runner: how many tests passed, and what failed.

import { writeFileSync } from 'node:fs'

export default class TestResults {
  onTestRunEnd(files, errors) {
    const tests = files.flatMap(file => [...file.children.allTests()])
    const count = state => tests.filter(test => test.result().state === state).length
    const results = {
      ...{ passed: count('passed'), failed: count('failed'), skipped: count('skipped') },
      files: [...new Set(files.filter(file => !file.ok()).map(({ moduleId }) => moduleId))],
      // Of no test: something threw when nobody was waiting for it.
      errors: errors.length,
    }
    writeFileSync(process.env.PLOVIN_TEST_RESULTS, JSON.stringify(results))
  }
}
