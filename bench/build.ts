// How long the implementation stage takes from the end of one task to the agent's start on the next: everything but the
// agent itself, with a remote on this computer. `node bench/run.mjs build`

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createPhases } from '../main/session'
import { must } from '../main/session/for-tests'
import { drive } from '../main/stages/build/drives'
import { store } from '../main/stages/build/phases/store'
import { isIdle } from '../main/stages/common/work'
import { serverProcess } from '../services/for-tests/process'
import { median } from './figures'
import { fillRepository, startProject } from './project'

const TASKS = 10
const FILES = 5000
const GOAL_MS = 3000
const LONGEST_MS = 10 * 60_000

const folder = mkdtempSync(join(tmpdir(), 'bench-'))

const { log } = console
const server = await serverProcess(join(folder, 'services'))
try {
  const repositoryUrl = fillRepository(folder, FILES)
  const { id } = await startProject(folder, server, { repositoryUrl, stage: 6 })
  const features = Array.from({ length: TASKS }, (_, index) => `Feature ${index + 1}`)
  const phase = { number: 1, name: 'Shop', weeks: 1, features, exitCriteria: [], risks: [] }
  must(await createPhases(id, { phases: [phase] }))

  // The application prints what it does, and would bury the figures.
  console.log = () => {}
  const record = must(await store.recordOf(id))
  drive(record)
  if (!(await isIdle(record, LONGEST_MS)) || record.error) {
    throw new Error(record.error?.message ?? 'The build takes too long.')
  }

  const taskEnds = record.events.filter(event => event.type === 'task-end')
  // From the end of the task before to the end of this one, without the time in which the agent worked.
  const gaps = taskEnds.slice(1).map((end, index) => {
    const previousEnd = taskEnds[index]!
    return Date.parse(end.ts) - Date.parse(previousEnd.ts) - end.durationMs
  })
  const gapMs = median(gaps)
  log(
    `${taskEnds.length} tasks, ${FILES} files: ${gapMs.toFixed()} ms a task besides the agent (goal ${GOAL_MS})`,
  )
  if (!(gapMs < GOAL_MS)) process.exitCode = 1
} finally {
  await server.kill()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
