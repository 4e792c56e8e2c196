// Starts a container in a process of its own, so that a test can end it the hard way. The step comes from a file, which
// has the plan as a crash leaves it.

import { readFileSync, writeFileSync } from 'node:fs'
import { loadConfig, setConfig } from '../../core/config'
import { testStep } from '../steps/testing'
import { startContainer } from './start-container'

const file = process.argv[1]!
setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SSH_COMMAND: process.env.PLOVIN_SSH_COMMAND }))
const { env: _env, signal: _signal, ...given } = JSON.parse(readFileSync(file, 'utf8'))
const step = testStep({ ...given, sha: given.plan.sha })
step.savePlan = async () => writeFileSync(file, JSON.stringify(step))
step.before = change => {
  step.plan.changes.push(change)
  return step.savePlan()
}
await startContainer(step)
