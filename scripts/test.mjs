// `npm test`: type check, lint, units, screens and journeys, on whatever machine this is.
// Further arguments go to the test runner: npm test -- services/accounts

import { spawnSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { makeDisk } from '../test/doubles/disk.mjs'
import { ensureCompose, findCompose } from './compose.mjs'
import { DEPLOY_HOST_PACKAGES, findDeployHost } from './deploy-host.mjs'
import { findNginx } from './nginx.mjs'
import { findPostgres } from './postgres.mjs'
import { ensureBrowser, ensureBuild, ensureDependencies, installDebianPackages, root } from './prepare.mjs'
import { canZip } from './zip.mjs'

ensureDependencies()
ensureBrowser()
if (!findPostgres() && !installDebianPackages('postgresql')) {
  console.log('PostgreSQL is not installed: the services are tested on SQLite only.')
}
if (!findNginx() && !installDebianPackages('nginx-light'))
  console.log('nginx is not installed: the services are not tested behind it.')
if (!findDeployHost()) installDebianPackages(...DEPLOY_HOST_PACKAGES)
if (findDeployHost()) ensureCompose()
else
  console.log('A Docker engine and an ssh server need root on Linux: deployments to a host are not tested.')
if (!findCompose())
  console.log('Docker Compose is not installed: deployments with a compose file are not tested.')
if (!canZip() && !installDebianPackages('zip', 'unzip'))
  console.log('Neither zip and unzip nor python3 is installed: updates of an installation are not tested.')
const disk = makeDisk(8)
disk?.remove()
if (!disk) console.log('Cutting off a disk needs root on Linux, and loop devices: power cuts are not tested.')

const tool = (path, ...args) => {
  const { status } = spawnSync(process.execPath, [join(root, 'node_modules', ...path.split('/')), ...args], {
    cwd: root,
    stdio: 'inherit',
  })
  return status === 0
}

const results = join(tmpdir(), `plovin-tests-${process.pid}.json`)
const test = (...args) => tool('vitest/vitest.mjs', 'run', '--reporter=default', ...args)

/** So many files don't fail because a shared machine was busy. */
const MOST_BY_CHANCE = 5

/** Tries the files that failed once more with the machine to themselves, and with nothing left of the first try. */
function passesAlone() {
  const files = failedFiles()
  if (files.length === 0 || files.length > MOST_BY_CHANCE) return false
  const names = files.map(file => relative(root, file))
  console.log(`Once more, alone: ${names.join(', ')}`)
  const passed = test(...names)
  if (passed) console.log(`UNSTEADY, passed only when run again alone: ${names.join(', ')}`)
  return passed
}

/** None if the run broke off, or failed without a test that did: that isn't chance. */
function failedFiles() {
  try {
    const { testResults } = JSON.parse(readFileSync(results, 'utf8'))
    return [...new Set(testResults.filter(({ status }) => status === 'failed').map(({ name }) => name))]
  } catch {
    return []
  }
}

const steps = {
  'Type check': () => tool('typescript/bin/tsc'),
  Lint: () => tool('@biomejs/biome/bin/biome', 'ci', '--error-on-warnings', '--max-diagnostics=100'),
  Tests: () => {
    ensureBuild()
    return (
      test('--reporter=json', `--outputFile.json=${results}`, ...process.argv.slice(2)) ||
      (Boolean(process.env.CI) && passesAlone())
    )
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
try {
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(results, 'utf8'))
  console.log(`${numPassedTests} passed, ${numFailedTests} failed, ${numPendingTests} skipped`)
} catch {
  console.log('The tests did not come to an end.')
} finally {
  rmSync(results, { force: true })
}
process.exit(failed ? 1 : 0)
