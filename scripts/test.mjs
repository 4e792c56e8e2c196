// `npm test`: type check, lint, units, screens and journeys, on whatever machine this is.
// Further arguments go to the test runner: npm test -- services/accounts

import { spawnSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { makeDisk } from '../test/doubles/disk.mjs'
import { findBrowser } from './browser.mjs'
import { ensureCompose, findCompose } from './compose.mjs'
import { DEPLOY_HOST_PACKAGES, findDeployHost } from './deploy-host.mjs'
import { findNginx } from './nginx.mjs'
import { hasOpenSsh } from './open-ssh.mjs'
import { npmFolder } from './package/node.mjs'
import { findPostgres } from './postgres.mjs'
import {
  ensureBrowser,
  ensureBuild,
  ensureDependencies,
  ensureGit,
  installDebianPackages,
  root,
} from './prepare.mjs'
import { canPackAndUnpack } from './zip.mjs'

/** With more failed files than this, a busy machine isn't to blame, and they get no second try. */
const MOST_FILES_FAILING_BY_CHANCE = 5

/** Said at once, and again at the end, since nobody scrolls back over a thousand tests. */
const untestedNotices = []

/** The reporter in test-results.mjs writes into this file. */
const resultsFile = join(tmpdir(), `plovin-tests-${process.pid}.json`)
process.env.PLOVIN_TEST_RESULTS = resultsFile

/** How many tests passed, failed and were skipped at the first try; null until they have come to an end. */
let counts = null

ensureGit()
ensureDependencies()
bringTestPrograms()
const hasTypeCheckPassed = runStep('Type check', () => runTool('typescript/bin/tsc'))
const hasLintPassed = runStep('Lint', () =>
  runTool('@biomejs/biome/bin/biome', 'ci', '--error-on-warnings', '--max-diagnostics=100'),
)
const haveTestsPassed = runStep('Tests', runAllTests)

for (const notice of untestedNotices) console.log(notice)
console.log(
  counts
    ? `${counts.passed} passed, ${counts.failed} failed, ${counts.skipped} skipped`
    : 'The tests did not come to an end.',
)
rmSync(resultsFile, { force: true })
process.exit(hasTypeCheckPassed && hasLintPassed && haveTestsPassed ? 0 : 1)

/** Installs what the tests need besides the packages. What can't be had on this machine stays untested. */
function bringTestPrograms() {
  // Without the screens, a run proves too little to let a change through.
  if (process.env.CI) {
    ensureBrowser()
  } else if (!findBrowser() && !(installDebianPackages('chromium') && findBrowser())) {
    noteUntested(
      'No Chromium, Google Chrome or Microsoft Edge was found: the screens, the journeys and what else needs a browser are not tested. (PLOVIN_BROWSER can name its program.)',
    )
  }

  if (!findPostgres() && !installDebianPackages('postgresql')) {
    noteUntested('PostgreSQL is not installed: the services are tested on SQLite only.')
  }
  if (!findNginx() && !installDebianPackages('nginx-light')) {
    noteUntested('nginx is not installed: the services are not tested behind it.')
  }

  if (!findDeployHost()) installDebianPackages(...DEPLOY_HOST_PACKAGES)
  if (findDeployHost()) {
    ensureCompose()
  } else {
    noteUntested(
      'A host needs root on Linux, a Docker engine, an ssh server and iproute2: deployments to one are not tested.',
    )
  }
  if (!findCompose()) {
    noteUntested('Docker Compose is not installed: deployments with a compose file are not tested.')
  }

  if (!hasOpenSsh() && !installDebianPackages('openssh-client')) {
    noteUntested('OpenSSH is not installed: the key for a git server of the user’s own is not tested.')
  }
  if (!canPackAndUnpack() && !installDebianPackages('zip', 'unzip')) {
    noteUntested('Neither zip and unzip nor python3 is installed: updates of an installation are not tested.')
  }

  if (process.platform === 'linux' && !npmFolder()) {
    noteUntested('This Node.js came without npm, which a package brings along: updates are not tested.')
  }

  // Whether this machine can make such a disk only shows when one is made.
  const disk = makeDisk(8)
  disk?.remove()
  if (!disk) {
    noteUntested('Cutting off a disk needs root on Linux, and loop devices: power cuts are not tested.')
  }
}

function noteUntested(notice) {
  untestedNotices.push(notice)
  console.log(notice)
}

/** Runs a step, says how it went, and answers whether it passed. */
function runStep(name, step) {
  const started = performance.now()
  const hasPassed = step()
  const seconds = ((performance.now() - started) / 1000).toFixed(1)
  console.log(`${name}: ${hasPassed ? 'passed' : 'FAILED'} in ${seconds} s`)
  return hasPassed
}

/** Runs a script of an installed package, and answers whether it succeeded. */
function runTool(pathInPackages, ...args) {
  const script = join(root, 'node_modules', ...pathInPackages.split('/'))
  const { status } = spawnSync(process.execPath, [script, ...args], { cwd: root, stdio: 'inherit' })
  return status === 0
}

function runAllTests() {
  ensureBuild()
  const hasPassed = runTests(...process.argv.slice(2))
  counts = readResults()
  return hasPassed || (Boolean(process.env.CI) && failedFilesPassAlone())
}

function runTests(...args) {
  const ownReporter = `--reporter=${join(root, 'scripts/test-results.mjs')}`
  return runTool('vitest/vitest.mjs', 'run', '--reporter=default', ownReporter, ...args)
}

/** What the last run has written down; null when it broke off before. */
function readResults() {
  try {
    return JSON.parse(readFileSync(resultsFile, 'utf8'))
  } catch {
    return null
  }
}

/** Tries the files that failed once more, with the machine to themselves and with nothing left of the first try. */
function failedFilesPassAlone() {
  const files = readResults()?.again ?? []
  if (!files.length || files.length > MOST_FILES_FAILING_BY_CHANCE) return false
  const names = files.map(file => relative(root, file)).join(', ')
  console.log(`Once more, alone: ${names}`)
  const havePassed = runTests(...files)
  if (havePassed) console.log(`UNSTEADY, passed only when run again alone: ${names}`)
  return havePassed
}
