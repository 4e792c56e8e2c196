// Somebody, or the end of the application, has canceled a run whose result is there. The service takes no approval then, so
// another run has to bring it to its review, and no agent is paid for that.

import { expect, test, vi } from 'vitest'
import type { Result } from '../../core/result'
import {
  approveStage,
  cancelRun,
  createArtifactVersion,
  getArtifactContent,
  getArtifacts,
} from '../../session'
import { must } from '../../session/for-tests'
import type { StageKind } from '../../session/records'
import { stage05 } from '../build/plan/operations'
import { stage02 } from '../definition/features/operations'
import { draws, TICKETS, testDesign } from '../design/screen-flow/for-tests'
import { stage04 } from '../design/screen-flow/operations'
import { type TestStages, testStages } from '../for-tests'

/** The step of an agent's turn in which it writes its result. */
const writeSpec = (name: string, value: unknown) => ({
  write: `.vask/specs/${name}.json`,
  content: JSON.stringify(value),
})

/** What all three stages can do. */
interface Stage {
  /**
   * Stands for the three stages alike, so that the same test body can drive each of them; what
   * `begin` and `approve` answer is only checked for success or failure.
   */
  begin(projectId: string): Promise<Result<unknown>>
  approve(projectId: string, mark: string | undefined): Promise<Result<unknown>>
  peek(projectId: string): unknown
}

const FEATURES: Stage = stage02
/**
 * This stage's `approve` takes one more argument before the mark. It is fixed here, so that the
 * tests can pass the mark in second place, as for the others.
 */
const SCREENS: Stage = { ...stage04, approve: (id, mark) => stage04.approve(id, true, mark) }
const PLAN: Stage = { ...stage05, approve: (id, mark) => stage05.approve(id, {}, mark) }

// Each row hands over its `prepare` uncalled, so a project is only made inside the test that uses
// it.
test.each<[string, Stage, () => Promise<TestStages>, Parameters<TestStages['planTurn']>[1]]>([
  [
    'a feature list',
    FEATURES,
    () => testStages({ upTo: 'features' }),
    [writeSpec('features', [{ name: 'Ticket sales' }])],
  ],
  ['a screen flow', SCREENS, testDesign, draws({ screens: [TICKETS] })],
  [
    'a build plan',
    PLAN,
    () => testStages({ upTo: 'phase_breakdown' }),
    [writeSpec('build-plan', { phases: [{ name: 'Sale', features: ['ticket-sales'] }] })],
  ],
])(
  '%s whose run was canceled before its review gets there when it is begun again',
  async (_, stage, prepare, turn) => {
    const t = await prepare()
    /** Waits until the stage is at rest, and shows the given facts. */
    const untilIdle = async (facts: object) => {
      // Rest and facts are matched against the same peek, and tried again until both hold: a stage
      // that rests with its old facts doesn't end the wait.
      await vi.waitFor(() => expect(stage.peek(t.id)).toMatchObject({ working: null, ...facts }))
      return stage.peek(t.id) as { run: { id: string }; approves: { mark: string } | null }
    }
    t.planTurn(/stage 0\d — /, turn)

    must(await stage.begin(t.id))
    const { run } = await untilIdle({ phase: 'review', run: { status: 'needs_review' } })
    // The run waits for its review by now, so its result exists before it is canceled.
    must(await cancelRun(run.id))

    const refused = await stage.approve(t.id, undefined)
    expect(refused).toMatchObject({ error: { message: 'Run #1 didn’t finish. Try again, then approve.' } })
    // The pattern is tied to the end of the message only, which leaves the beginning open to each
    // stage.
    await untilIdle({ error: expect.stringMatching(/the run was stopped before it had finished\.$/i) })

    must(await stage.begin(t.id))
    // The number matters: run 1 had `needs_review` too, before it was canceled.
    const { approves } = await untilIdle({ error: null, run: { number: 2, status: 'needs_review' } })

    // The mark is taken from the view after the second run, since an approval has to name what is
    // there now.
    must(await stage.approve(t.id, approves?.mark))
    await untilIdle({ phase: 'approved' })
    // Two runs, but one turn: the second run took over the result of the first.
    expect(t.turns()).toHaveLength(1)
  },
)

// `turn` takes a name, so that the second turn can write another result than the first: "Sale",
// then "Resale".
test.each<[string, Stage, string, StageKind, (name: string) => Parameters<TestStages['planTurn']>[1]]>([
  ['features', FEATURES, 'SPEC.md', 'features', name => [writeSpec('features', [{ name }])]],
  [
    'a plan',
    PLAN,
    'PRODUCT.md',
    'phase_breakdown',
    name => [writeSpec('build-plan', { phases: [{ name, features: ['ticket-sales'] }] })],
  ],
])('%s of a document that has changed since are made anew', async (_, stage, file, upTo, turn) => {
  const t = await testStages({ upTo })
  const untilIdle = () => vi.waitFor(() => expect(stage.peek(t.id)).toMatchObject({ working: null }))

  t.planTurn(/stage 0\d — /, turn('Sale'))

  must(await stage.begin(t.id))
  await untilIdle()
  must(await cancelRun((stage.peek(t.id) as { run: { id: string } }).run.id))

  // `stageNumber` belongs to the stage that owns the document, an earlier one than the stage under
  // test. It is needed for the approval below.
  const { id, stageNumber } = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === file)!
  // PRODUCT.md only gains a line break at its end: even that counts as a change.
  const content = file === 'SPEC.md' ? '# Another\n' : must(await getArtifactContent(id)).concat('\n')
  must(await createArtifactVersion(id, { producedByRunId: null, content, note: null }))
  // Version 2 is the one just created, which presumes that the prepared project had a single
  // version of the document.
  must(await approveStage(t.id, stageNumber, { artifactVersions: [{ artifactId: id, version: 2 }] }))

  t.planTurn(/stage 0\d — /, turn('Resale'))

  must(await stage.begin(t.id))
  await untilIdle()
  // Unlike in the test above, the canceled run's result isn't taken over, so a second turn is
  // needed.
  expect(t.turns()).toHaveLength(2)
  expect(stage.peek(t.id)).toMatchObject({ error: null, run: { status: 'needs_review' } })
})
