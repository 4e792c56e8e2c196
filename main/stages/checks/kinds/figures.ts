// Reads the last lines of test runners, as "2 passed, 1 failed". A script may end well without having run any test, and even when tests have
// failed: for runners that write no report, these figures are all there is.

interface Figures {
  /** Null: the runner doesn't say how many there are. */
  tests: number | null
  passed: number
  failed: number
}

type Counted = keyof Figures | 'skipped'

/** Where several packages are tested at once, their name begins each line: "web:test: ", "packages/web test: ", "[web]: " */
const PACKAGE_PREFIX = /^(?:\[[^\]\s]+\]:? |\S+:test\S*: |\S+ test\S*: )/

/** The forms in which runners print figures. The groups are named after what they count: `ok` and `not` stand for one each. */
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

/** Figures with words behind them: "Tests  1 failed | 2 passed (3)", "== 3 passed in 0.1s ==", "test result: ok. 3 passed; 0 failed; …", "2 passing (3ms)" */
const WORDED =
  /^(?:Tests:? +|Results?: +|[✓✔✅] +|=+ |test result: \w+\. |(?:ok|FAILED) \| |Summary \[.*: )?(\d+ [a-z][a-z ]*(?:(?:, | \| |; )\d+ [a-z][a-z ]*)*)$/
/** What a line may have behind these figures: " in 0.1s ==", " (3ms)" */
const AFTER_WORDS = /(?: in [\d.]+m?s.*| \([^()]*\)|; finished in .*)$/
const WORDS: readonly [keyof Figures, RegExp][] = [
  ['tests', /(\d+) total\b/],
  ['passed', /(\d+) (?:tests? )?pass(?:ed|ing)?\b/],
  ['failed', /(\d+) (?:tests? |uncaught )?(?:fail(?:ed|ing)?|errors?|exceptions?)\b/],
]

/** In characters: some patterns are slow on longer lines, and no summary is that long. */
const LONGEST_LINE = 300

/** Adds up all figures in an output. Null: it has none in a known form. */
export function figuresIn(output: string): Figures | null {
  const sums = { tests: 0, passed: 0, failed: 0, skipped: 0 }
  const countedNames = new Set<string>()
  const add = (name: Counted, count: string | undefined) => {
    if (count === undefined) return
    countedNames.add(name)
    sums[name] += Number(count)
  }

  for (const line of output.split('\n')) {
    const text = line.slice(0, LONGEST_LINE).trim().replace(PACKAGE_PREFIX, '').trim()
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

  if (!countedNames.size) return null
  const { tests, passed, failed, skipped } = sums
  return {
    tests: countedNames.has('tests') ? tests : null,
    passed: countedNames.has('passed') ? passed : Math.max(0, tests - failed - skipped),
    failed,
  }
}
