// For the tests of deployments to a host: applications that end when they are told to, and steps that are killed.

import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DeployPlan } from '../steps/records'
import type { TestStep } from '../steps/testing'

/** Without it, Docker waits ten seconds whenever it stops the container. */
export const ENDS = `process.on('SIGTERM', () => process.exit())\n`

/** Starts the version in a process that is killed at a line of its log. Answers the plan as the crash leaves it. */
export function killedAt(line: RegExp, step: TestStep, sshCommand: string): DeployPlan {
  const folder = mkdtempSync(join(tmpdir(), 'killed-'))
  const file = join(folder, 'step.json')
  try {
    writeFileSync(file, JSON.stringify(step))
    const entry = JSON.stringify(join(import.meta.dirname, 'killed.fixture.ts'))
    const { signal, stderr } = spawnSync(
      process.execPath,
      ['--input-type=module', '-e', `await (await import('vite')).runnerImport(${entry})`, file, line.source],
      { encoding: 'utf8', env: { ...step.env, PLOVIN_SSH_COMMAND: sshCommand } },
    )
    if (signal !== 'SIGKILL') throw new Error(`It came to its end. ${stderr}`)
    return JSON.parse(readFileSync(file, 'utf8')).plan
  } finally {
    rmSync(folder, { recursive: true })
  }
}
