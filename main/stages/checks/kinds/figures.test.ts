/*
 * Feeds printed output of many test runners, one table row at a time, to `figuresIn` and compares
 * the sums it returns. A null in first place means that the output states no total, while null
 * instead of the three figures means that no line gave a count, as with a build log or a run that
 * only skipped tests. Several rows pin down sums over more than one line: "3 tests passed" and "2
 * passed, 1 failed" must give 5 passed and 1 failed. Since all patterns are tried on every line, a
 * pattern added for one runner can change the figures of another, which the rows together would
 * show.
 */
import { expect, test } from 'vitest'
import { figuresIn } from './figures'

/** The runners' last lines, as they have printed them: tests, passed, failed. */
test.each([
  ['node --test', 'ℹ tests 3\nℹ suites 0\nℹ pass 1\nℹ fail 1\nℹ cancelled 0\nℹ skipped 1', [3, 1, 1]],
  ['node --test, TAP', '1..3\n# tests 3\n# suites 0\n# pass 3\n# fail 0\n# todo 0', [3, 3, 0]],
  ['tape', '1..2\n# tests 2\n# pass  1\n# fail  1', [2, 1, 1]],
  ['node-tap', '# No coverage generated\n# { total: 3, pass: 1, fail: 1, skip: 1 }', [3, 1, 1]],
  ['one of its own', '✓ 3 tests passed\nResults: 2 passed, 1 failed', [null, 5, 1]],
  ['Vitest', ' Test Files  1 failed (1)\n      Tests  1 failed | 1 passed | 1 skipped (3)', [null, 1, 1]],
  ['Vitest, all skipped', ' Test Files  1 skipped (1)\n      Tests  2 skipped (2)', null],
  [
    'Jest',
    'Test Suites: 1 failed, 1 total\nTests:       1 failed, 1 skipped, 1 passed, 3 total\nSnapshots:   0 total',
    [3, 1, 1],
  ],
  ['Mocha', '  x\n    ✔ a\n\n  2 passing (3ms)\n  1 pending\n  1 failing', [null, 2, 1]],
  ['Playwright', '  1 failed\n    [chromium] › a.spec.ts:3:1 › pays\n  2 passed (1.2s)', [null, 2, 1]],
  ['AVA', '  ─\n\n  3 tests passed', [null, 3, 0]],
  ['uvu', '  Total:     2\n  Passed:    1\n  Skipped:   0', [2, 1, 0]],
  ['Jasmine', 'Started\n..\n\n2 specs, 0 failures\nFinished in 0.026 seconds', [2, 2, 0]],
  ['pytest', '========================= 1 failed, 1 passed in 0.96s =====', [null, 1, 1]],
  ['pytest -q', '.                     [100%]\n1 passed in 0.80s', [null, 1, 0]],
  ['pytest without tests', 'collected 0 items\n\n==== no tests ran in 1.26s ====', null],
  ['unittest', 'Ran 2 tests in 0.002s\n\nFAILED (failures=1)', [2, 1, 1]],
  ['unittest, skipping', 'Ran 2 tests in 0.002s\n\nOK (skipped=2)', [2, 0, 0]],
  ['RSpec, skipping', '2 examples, 0 failures, 2 pending', [2, 0, 0]],
  ['Maven, skipping', '[WARNING] Tests run: 3, Failures: 0, Errors: 0, Skipped: 2', [3, 1, 0]],
  ['go test', 'ok  \tshop/pay\t0.002s\n?   \tshop/mail\t[no test files]', [null, 1, 0]],
  ['go test, failing', '--- FAIL: TestPay (0.00s)\nFAIL\tshop/pay\t0.002s', [null, 0, 1]],
  [
    'cargo test',
    'test a ... ok\n\ntest result: ok. 1 passed; 0 failed; 1 ignored; 0 measured; 0 filtered out; finished in 0.00s',
    [null, 1, 0],
  ],
  ['bun test', ' 3 pass\n 0 fail\n 3 expect() calls\nRan 3 tests across 1 file. [10.00ms]', [null, 3, 0]],
  ['deno test', 'ok | 3 passed | 0 failed (10ms)', [null, 3, 0]],
  ['Maven', '[INFO] Tests run: 3, Failures: 0, Errors: 1, Skipped: 0', [3, 2, 1]],
  ['.NET', 'Passed!  - Failed:     0, Passed:     3, Skipped:     0, Total:     3', [null, 3, 0]],
  [
    'packages side by side',
    'web:test:       Tests  2 passed (2)\npackages/mail test: # pass 3',
    [null, 5, 0],
  ],
  ['an echo', 'No tests yet', null],
  ['a build', 'Found 0 errors.\n3 passengers on board\n12 files copied', null],
  ['a linter', '✖ 3 problems (3 errors, 0 warnings)', null],
])('%s', (_, output, figures) => {
  // The label only names the test. Where a runner prints no passed count, it is derived: Maven's 3
  // run, 0 failures, 1 error and 0 skipped give 3 - 1 - 0 = 2 passed.
  const found = figuresIn(output)
  // `found &&` lets a null result through, so that rows expecting null compare it directly instead
  // of failing on a property access. Figures that are all zero would still be an object, and so
  // differ from null.
  expect(found && [found.tests, found.passed, found.failed]).toEqual(figures)
})
