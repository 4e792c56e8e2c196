// Reports Playwright's results, beside the reporters that the product has chosen. It prints nothing itself.

const { readFileSync } = require('node:fs')
const { save } = require('./save.cjs')

// The tests may start Playwright themselves.
delete process.env.PLOVIN_REPORT
delete process.env.PW_TEST_REPORTER

/** What Playwright says when there are no tests. The empty report tells that already. */
const NO_TESTS = /^(?:Error: )?No tests found/
/** These options leave no test out. The others may, and so do names of files. */
const RUNS_ALL =
  /^(?:-c|--config|--reporter|-j|--workers|--retries|--timeout|--global-timeout|--output|--trace|--quiet|--headed|--forbid-only|--fully-parallel|--max-failures|-x)(?:=|$)/
/** Options with their value as the next argument. */
const HAS_VALUE =
  /^(?:-c|--config|--reporter|-j|--workers|--retries|--timeout|--global-timeout|--output|--trace|--max-failures)$/
const PICKED = /\b(?:test|describe)\.only\(/

module.exports = class {
  errors = []

  printsToStdio() {
    return false
  }

  onBegin(config, suite) {
    this.config = config
    this.suite = suite
  }

  onError({ message, stack, location }) {
    const text = stack || message
    if (!NO_TESTS.test(text)) this.errors.push({ file: location?.file, message: text })
  }

  onEnd() {
    const tests = this.suite?.allTests() ?? []
    const browsers = new Set(tests.map(browserOf))
    const files = [...new Set(tests.map(({ location }) => location.file))]
    save(
      tests.map(test => resultOf(test, browsers.size > 1)),
      this.errors,
      {
        // The tests that others keep from running aren't in the suite.
        isOnly: files.some(file => PICKED.test(readFileSync(file, 'utf8'))),
        ui: {
          config: this.config?.configFile ?? '',
          webServer: this.config?.webServer ?? null,
          runsAll: !process.argv.slice(3).some(leavesOut),
        },
      },
    )
  }
}

const leavesOut = (arg, index, args) => !RUNS_ALL.test(arg) && !HAS_VALUE.test(args[index - 1])

/** The name that the settings give the browser. */
const browserOf = test => test.parent.project()?.name ?? ''

function resultOf(test, hasSeveralBrowsers) {
  const { location, results } = test
  // The first three are the root, the browser and the file.
  const name = test.titlePath().slice(3).join(' › ')
  const error = results.find(result => result.error)?.error
  return {
    file: location.file,
    fullName: hasSeveralBrowsers ? `${name} [${browserOf(test)}]` : name,
    status: statusOf(test),
    failureMessages: error ? [error.stack || error.message || error.value || ''] : [],
    location: { line: error?.location?.file === location.file ? error.location.line : location.line },
  }
}

function statusOf(test) {
  const outcome = test.outcome()
  if (outcome !== 'skipped') return { expected: 'passed', unexpected: 'failed' }[outcome] ?? outcome
  const hasEnded = test.results.length && test.results.every(({ status }) => status !== 'interrupted')
  return hasEnded ? 'pending' : 'lost'
}
