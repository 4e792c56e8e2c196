// Reports Mocha's results. Mocha only takes one reporter, which is the product's own, so this listens to the events of its runner.

const { existsSync, realpathSync } = require('node:fs')
const { isMainThread } = require('node:worker_threads')
const { endSoon, save, textOf } = require('./save.cjs')

const home = /^.*[\\/]mocha(?=[\\/](?:bin|lib)[\\/])/.exec(realpathSync(process.argv[1]))?.[0]
if (home && isMainThread) {
  // Since version 12, the main file is called "mocha.cjs".
  const main = `${home}/lib/mocha.cjs`
  listen(require(existsSync(main) ? main : `${home}/lib/mocha.js`))
}

function listen(Mocha) {
  const { run } = Mocha.prototype
  Mocha.prototype.run = function (onEnd, ...runArgs) {
    const isOnly = this.suite.hasOnly?.() ?? false
    const runner = run.call(
      this,
      failures => {
        onEnd?.(failures)
        endSoon()
      },
      ...runArgs,
    )
    const tests = []
    const errors = []
    const add = status => (test, error) => {
      const message = textOf(error)
      if (test.type === 'hook') {
        errors.push({ file: test.file, message: `${test.title}: ${message}` })
      } else {
        tests.push({
          file: test.file,
          fullName: test.titlePath().join(' '),
          status,
          failureMessages: message ? [message] : [],
        })
      }
    }
    runner.on('pass', add('passed')).on('fail', add('failed')).on('pending', add('pending'))
    runner.on('end', () => save(tests, errors, { isOnly }))
    return runner
  }
}
