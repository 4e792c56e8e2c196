// What test runners say at their end: whether anything ran, and whether all of it went well. Scripts may end well without either.

interface Figures {
  /** Null: they don't say. */
  tests: number | null
  passed: number
  failed: number
}

type Counted = keyof Figures | 'skipped'

/** Several packages print at once: "web:test: ", "packages/web test: ", "[web]: " */
const PART = /^(?:\[[^\]\s]+\]:? |\S+:test\S*: |\S+ test\S*: )/

/** Each as its runner prints it, alone in a line. */
const SUMMARIES: readonly RegExp[] = [
  // Node.js, tape
  /^[ℹ#] tests +(?<tests>\d+)$/,
  /^[ℹ#] pass +(?<passed>\d+)$/,
  /^[ℹ#] fail +(?<failed>\d+)$/,
  // node-tap
  /^# \{ total: (?<tests>\d+)(?:, pass: (?<passed>\d+))?(?:, fail: (?<failed>\d+))?.* \}$/,
  // uvu
  /^Total: +(?<tests>\d+)$/,
  /^Passed: +(?<passed>\d+)$/,
  // Python's unittest
  /^Ran (?<tests>\d+) tests? in [\d.]+s$/,
  /^OK \((?:.*, )?skipped=(?<skipped>\d+)/,
  /^FAILED \((?:failures=(?<failed>\d+))?(?:, )?(?:errors=(?<errors>\d+))?/,
  // Jasmine, RSpec, ExUnit, Minitest
  /^(?<tests>\d+) (?:specs?|examples?|tests?|runs?), (?:\d+ assertions, )?(?<failed>\d+) failures?(?:, (?<errors>\d+) errors)?(?:, (?<skipped>\d+) (?:pending|skip|excluded))?/,
  // PHPUnit
  /^OK \((?<tests>\d+) tests?, \d+ assertions?\)$/,
  /^Tests: (?<tests>\d+), Assertions: \d+(?:, Errors: (?<errors>\d+))?(?:, Failures: (?<failed>\d+))?(?:.*, Skipped: (?<skipped>\d+))?/,
  // Maven, .NET
  /^(?:\[\w+\] )?Tests run: (?<tests>\d+), Failures: (?<failed>\d+), Errors: (?<errors>\d+), Skipped: (?<skipped>\d+)$/,
  /^(?:Passed|Failed)! +- Failed: +(?<failed>\d+), Passed: +(?<passed>\d+)/,
  // Karma, XCTest
  /^TOTAL: (?<passed>\d+) SUCCESS$/,
  /^Executed (?<tests>\d+) tests?, with (?<failed>\d+) failures?/,
  // Go counts packages.
  /^(?<ok>ok)\s+\S+\s+(?:[\d.]+s|\(cached\))(?!.*\[no tests to run\])/,
  /^(?<not>--- FAIL): /,
  // Gradle, Cypress
  /^> Task \S*(?<ok>:test)(?: UP-TO-DATE| FROM-CACHE)?$/,
  /^✔ +(?<ok>All specs passed!)/,
]

/** "Tests  1 failed | 2 passed (3)", "== 3 passed in 0.1s ==", "test result: ok. 3 passed; 0 failed; …", "2 passing (3ms)" */
const WORDED =
  /^(?:Tests:? +|Results?: +|[✓✔✅] +|=+ |test result: \w+\. |(?:ok|FAILED) \| |Summary \[.*: )?(\d+ [a-z][a-z ]*(?:(?:, | \| |; )\d+ [a-z][a-z ]*)*)$/
const AFTER_WORDS = /(?: in [\d.]+m?s.*| \([^()]*\)|; finished in .*)$/
const WORDS: readonly [keyof Figures, RegExp][] = [
  ['tests', /(\d+) total\b/],
  ['passed', /(\d+) (?:tests? )?pass(?:ed|ing)?\b/],
  ['failed', /(\d+) (?:tests? |uncaught )?(?:fail(?:ed|ing)?|errors?|exceptions?)\b/],
]

/** Null: no runner that is known has said anything. */
export function figuresIn(output: string): Figures | null {
  const sums = { tests: 0, passed: 0, failed: 0, skipped: 0 }
  const seen = new Set<string>()
  const add = (name: Counted, count: string | undefined) => {
    if (count === undefined) return
    seen.add(name)
    sums[name] += Number(count)
  }
  for (const line of output.split('\n')) {
    const text = line.slice(0, LONGEST_LINE).trim().replace(PART, '').trim()
    const { tests, passed, failed, errors, skipped, ok, not } =
      SUMMARIES.map(pattern => pattern.exec(text)?.groups).find(Boolean) ?? {}
    add('tests', tests)
    add('passed', ok ? '1' : passed)
    add('failed', not ? '1' : failed)
    add('failed', errors)
    add('skipped', skipped)
    const words = WORDED.exec(text.replace(AFTER_WORDS, ''))?.[1]
    if (words) {
      for (const [name, pattern] of WORDS) add(name, pattern.exec(words)?.[1])
    }
  }
  if (!seen.size) return null
  const { tests, passed, failed, skipped } = sums
  return {
    tests: seen.has('tests') ? tests : null,
    passed: seen.has('passed') ? passed : Math.max(0, tests - failed - skipped),
    failed,
  }
}

const LONGEST_LINE = 300
