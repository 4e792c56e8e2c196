// `npm test`: type check, lint, units, screens and journeys, on whatever machine this is.
// Further arguments go to the test runner: npm test -- services/accounts

import { spawnSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
const steps = {
  'Type check': () => tool('typescript/bin/tsc'),
  Lint: () => tool('@biomejs/biome/bin/biome', 'ci', '--error-on-warnings', '--max-diagnostics=100'),
  Tests: () => {
    ensureBuild()
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${results}`]
    return tool('vitest/vitest.mjs', 'run', ...reporters, ...process.argv.slice(2))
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
