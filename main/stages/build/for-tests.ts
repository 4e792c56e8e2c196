// For the tests of what follows on an agent's work: phases that are built for real, without an agent.

import { commitPhase, ensureCheckout, enterPhase } from '../../git'
import { createPhases, startRun } from '../../session'
import { must } from '../../session/for-tests'
import { type TestStages, testStages } from '../for-tests'
import type { PhaseRow } from './phases/records'
import { log, ofPhase, store } from './phases/store'
import { phaseTarget } from './pull-request/open'
import type { TaskFile } from './tasks/records'

/**
 * A task with nothing but an id and a title made from it. The fields in `more` are spread last and
 * win: taskFile('001', { title: 'Build Cart' }) keeps its id and replaces "Task 001".
 */
export const taskFile = (vaskId: string, more: Partial<TaskFile> = {}): TaskFile => ({
  vaskId,
  title: `Task ${vaskId}`,
  feature: null,
  area: null,
  priority: null,
  estimate: null,
  dependsOn: [],
  file: '',
  vaskStatus: null,
  ...more,
})

export interface BuiltInput {
  /**
   * Each name also names the phase's one feature, and build() uses it as a file name and as an
   * exported constant, so it should be a valid identifier.
   */
  phases?: string[]
  github?: boolean
}

/** The stage's first run has begun, and nothing is built yet. */
export async function testPhases({ phases = ['Cart', 'Checkout'], github = true }: BuiltInput = {}) {
  const t: TestStages = await testStages({ upTo: 'implementation', github })
  const plan = phases.map((name, at) => ({
    number: at + 1,
    name,
    weeks: 1,
    features: [name],
    exitCriteria: ['It works.'],
    risks: [],
  }))
  must(await createPhases(t.id, { phases: plan }))
  const run = must(await startRun(t.id, 6, { trigger: 'user' }))
  const ensured = await ensureCheckout(t.id, t.github ? 'acme/shop' : `file://${t.remote.path}`, process.env)
  if (!ensured.ok) throw new Error(ensured.message)
  // Loaded last, once the phases, the run and the checkout exist, because the tests take their
  // rows from this record.
  const record = must(await store.recordOf(t.id))

  /** One commit on the phase's branch. */
  async function commit(row: PhaseRow, path: string, content: string, task: string | null = null) {
    // enter() runs first, so that the file is written on the phase's branch and not on whichever
    // one the checkout was on.
    const made = await commitPhase(await enter(row, path, content), { subject: `feat: ${path}`, run })
    if (!made.commit) throw new Error('There was nothing to commit.')
    const { files, ...stats } = made.commit
    log(record, run, { type: 'commit', ...ofPhase(row), task, ...stats, files: files.length })
    return made
  }
  async function enter(row: PhaseRow, path: string, content: string) {
    const target = phaseTarget(record, row)
    const { branch, base } = await enterPhase(target)
    // Logged just while the row has no branch, since build() enters the same phase twice: once
    // directly and once through commit().
    if (!row.branch) log(record, run, { type: 'phase-start', branch, base, ...ofPhase(row) })
    t.checkout.make(path, content)
    return target
  }
  const spent = { costUsd: 0.5, tokens: 100, model: null }

  return {
    ...t,
    record,
    run,
    commit,
    /** The phase's only task is done and committed: the phase waits for its review. */
    async build(row: PhaseRow) {
      const { number, name } = row.api
      const task = String(number).padStart(3, '0')
      // Entering before the plan is logged puts phase-start ahead of it in the log, in the order
      // of a real run.
      await enter(row, 'README.md', 'A shop\n')
      log(record, run, {
        type: 'plan',
        tasks: [taskFile(task, { title: `Build ${name}` })],
        features: [],
        ...spent,
        ...ofPhase(row),
      })
      const { commit: made } = await commit(row, `src/${name}.ts`, `export const ${name} = 1\n`, task)
      log(record, run, {
        type: 'task-end',
        task,
        outcome: 'done',
        reason: null,
        durationMs: 1,
        files: [`src/${name}.ts`],
        commit: made!.sha,
        ...spent,
        ...ofPhase(row),
      })
      // Tests use this commit as the head from which a later rework starts.
      return made!.sha
    },
  }
}
