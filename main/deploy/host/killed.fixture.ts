// Starts a version in a process of its own, so that a test can end it the hard way: at the line of the log that the second
// argument describes. The step comes from a file, which has the plan as a crash leaves it.

import { readFileSync, writeFileSync } from 'node:fs'
import { loadConfig, setConfig } from '../../core/config'
import type { Env } from '../../core/platform'
import { type Repositories, setRepositories } from '../../git/checkout-types'
import { testStep } from '../steps/for-tests'
import { HOST_STEPS } from './steps'

// The test starts this file with `node -e`, so no script's path stands before the arguments.
const [, stepFile = '', lastLine = ''] = process.argv
setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SSH_COMMAND: process.env.PLOVIN_SSH_COMMAND }))
setRepositories({
  getDefaults: async () => ({ branchPattern: '' }),
  githubRepo: () => null,
  remoteEnv: async (_: string, env: Env) => env,
  remoteSettings: async () => ({}),
} as unknown as Repositories)
const { env: _env, signal: _signal, ...storedStep } = JSON.parse(readFileSync(stepFile, 'utf8'))
const step = testStep({ ...storedStep, sha: storedStep.plan.sha })
step.savePlan = async () => writeFileSync(stepFile, JSON.stringify(step))
step.before = change => {
  step.plan.changes.push(change)
  return step.savePlan()
}
step.add = text => {
  if (new RegExp(lastLine).test(text)) process.kill(process.pid, 'SIGKILL')
}
await HOST_STEPS.start_container(step)
