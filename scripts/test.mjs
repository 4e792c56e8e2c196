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
import { findPostgres } from './postgres.mjs'
import { ensureBrowser, ensureBuild, ensureDependencies, installDebianPackages, root } from './prepare.mjs'
import { canZip } from './zip.mjs'

ensureDependencies()

/** What this machine has nothing for. It is said again at the end, since nobody scrolls back over a thousand tests. */
const untested = []
function lacks(message) {
  untested.push(message)
  console.log(message)
}

// Without the screens, a run proves too little to let a change through.
if (process.env.CI) {
  ensureBrowser()
} else if (!findBrowser() && !(installDebianPackages('chromium') && findBrowser())) {
  lacks(
    'No Chromium, Google Chrome or Microsoft Edge was found: the screens, the journeys and what else needs a browser are not tested. (PLOVIN_BROWSER can name its program.)',
  )
}
if (!findPostgres() && !installDebianPackages('postgresql')) {
  lacks('PostgreSQL is not installed: the services are tested on SQLite only.')
}
if (!findNginx() && !installDebianPackages('nginx-light')) {
  lacks('nginx is not installed: the services are not tested behind it.')
}
if (!findDeployHost()) installDebianPackages(...DEPLOY_HOST_PACKAGES)
if (findDeployHost()) {
  ensureCompose()
} else {
  lacks(
    'A host needs root on Linux, a Docker engine, an ssh server and iproute2: deployments to one are not tested.',
  )
}
if (!findCompose()) lacks('Docker Compose is not installed: deployments with a compose file are not tested.')
if (!hasOpenSsh() && !installDebianPackages('openssh-client')) {
  lacks('OpenSSH is not installed: the key for a git server of the user’s own is not tested.')
}
if (!canZip() && !installDebianPackages('zip', 'unzip')) {
  lacks('Neither zip and unzip nor python3 is installed: updates of an installation are not tested.')
}
const disk = makeDisk(8)
disk?.remove()
if (!disk) lacks('Cutting off a disk needs root on Linux, and loop devices: power cuts are not tested.')

const tool = (path, ...args) => {
  const { status } = spawnSync(process.execPath, [join(root, 'node_modules', ...path.split('/')), ...args], {
    cwd: root,
    stdio: 'inherit',
  })
  return status === 0
}

const results = join(tmpdir(), `plovin-tests-${process.pid}.json`)
process.env.PLOVIN_TEST_RESULTS = results

const test = (...args) =>
  tool(
    'vitest/vitest.mjs',
    'run',
    '--reporter=default',
    `--reporter=${join(root, 'scripts/test-results.mjs')}`,
    ...args,
  )

/** Null: the run broke off. */
function readResults() {
  try {
    return JSON.parse(readFileSync(results, 'utf8'))
  } catch {
    return null
  }
}

/** So many files don't fail because a shared machine was busy. */
const MOST_BY_CHANCE = 5

/** Tries the files that failed once more, with the machine to themselves and with nothing left of the first try. */
function passesAlone() {
  const files = readResults()?.again ?? []
  if (!files.length || files.length > MOST_BY_CHANCE) return false
  const names = files.map(file => relative(root, file)).join(', ')
  console.log(`Once more, alone: ${names}`)
  const passed = test(...files)
  if (passed) console.log(`UNSTEADY, passed only when run again alone: ${names}`)
  return passed
}

let counts = null

const steps = {
  'Type check': () => tool('typescript/bin/tsc'),
  Lint: () => tool('@biomejs/biome/bin/biome', 'ci', '--error-on-warnings', '--max-diagnostics=100'),
  Tests: () => {
    ensureBuild()
    const passed = test(...process.argv.slice(2))
    counts = readResults()
    return passed || (Boolean(process.env.CI) && passesAlone())
  },
}

let failed = false
for (const [name, step] of Object.entries(steps)) {
  const started = performance.now()
  const passed = step()
  failed ||= !passed
  console.log(
    `${name}: ${passed ? 'passed' : 'FAILED'} in ${((performance.now() - started) / 1000).toFixed(1)} s`,
  )
}
for (const message of untested) console.log(message)
console.log(
  counts
    ? `${counts.passed} passed, ${counts.failed} failed, ${counts.skipped} skipped`
    : 'The tests did not come to an end.',
)
rmSync(results, { force: true })
process.exit(failed ? 1 : 0)
