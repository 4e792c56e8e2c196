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
  const features = Array.from({ length: TASKS }, (_, at) => `Feature ${at + 1}`)
  const phase = { number: 1, name: 'Shop', weeks: 1, features, exitCriteria: [], risks: [] }
  must(await createPhases(id, { phases: [phase] }))

  // What the work says of itself is no figure.
  console.log = () => {}
  const r = must(await store.recordOf(id))
  drive(r)
  if (!(await isIdle(r, LONGEST_MS)) || r.error) {
    throw new Error(r.error?.message ?? 'The build takes too long.')
  }
  const ends = r.events.filter(event => event.type === 'task-end')
  const gaps = ends.slice(1).map((end, at) => {
    const whole = Date.parse(end.ts) - Date.parse(ends[at]!.ts)
    return whole - end.durationMs
  })
  const median = gaps.toSorted((one, other) => one - other)[gaps.length >> 1] ?? Number.NaN
  log(
    `${ends.length} tasks, ${FILES} files: ${median.toFixed()} ms a task besides the agent (goal ${GOAL_MS})`,
  )
  if (!(median < GOAL_MS)) process.exitCode = 1
} finally {
  await server.kill()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
