import { expect, test } from 'vitest'
import type { StageObservation } from '../../../session'
import type { Project, ProjectActivity, ProjectCard, Stage, StageStatus } from '../../../session/records'
import { attentionOf, completionMessage, completionOf, watchTurns } from '.'

type Facts = [number: number, status: StageStatus, mark?: string | null]

/** `mark` is the run, and the time of approval. */
const stage = ([number, status, mark = null]: Facts): Stage =>
  ({ number, status, name: `Stage ${number}`, currentRunId: mark, gate: { approvedAt: mark } }) as Stage
const stages = (...facts: Facts[]): StageObservation => ({
  kind: 'stages',
  projectId: 'p',
  stages: facts.map(stage),
})
const project = (...facts: Facts[]): StageObservation => ({
  kind: 'project',
  project: { id: 'p', name: 'Shop', facts: { repository: 'acme/shop' }, stages: facts.map(stage) } as Project,
})
const approved = (...facts: Facts): StageObservation => ({
  kind: 'approved',
  projectId: 'p',
  stage: stage(facts),
})
const mended = (...facts: Facts): StageObservation => ({
  kind: 'stages',
  projectId: 'p',
  stages: [{ ...stage(facts), device: 'one' }],
})
const cards = (stageStatuses: StageStatus[], activity?: Partial<ProjectActivity>): StageObservation => ({
  kind: 'cards',
  cards: [{ id: 'p', name: 'Shop', stageStatuses, activity }, null, { id: 'q' }] as unknown as ProjectCard[],
})

const keysOf = (observations: StageObservation[], statuses: StageStatus[]) => {
  const { observe } = watchTurns()
  const turns = observations.flatMap(seen => observe(seen).turns)
  return turns.flatMap(({ key, stage }) => (statuses.includes(stage.status) ? key : []))
}

test.each<[string, StageObservation[], string[]]>([
  ['seen done at first', [stages([3, 'done', 'A'])], []],
  ['approved at first sight', [approved(3, 'done', 'A')], ['p:3:A']],
  [
    'approved, then read',
    [stages([3, 'needs_review']), approved(3, 'done', 'A'), stages([3, 'done', 'A'])],
    ['p:3:A'],
  ],
  [
    'approved again',
    [stages([3, 'running']), stages([3, 'done', 'A']), stages([3, 'done', 'A']), stages([3, 'done', 'B'])],
    ['p:3:A', 'p:3:B'],
  ],
  [
    'done twice, without a time',
    [stages([3, 'running']), stages([3, 'done']), stages([3, 'running']), stages([3, 'done'])],
    ['p:3:#1', 'p:3:#3'],
  ],
  ['done in a list, then read', [cards(['running']), cards(['done']), project([1, 'done', 'A'])], ['p:1:A']],
  ['without a number', [stages([Number.NaN, 'running']), stages([Number.NaN, 'done'])], []],
])('finished: a stage %s', (_, observations, keys) => {
  expect(keysOf(observations, ['done'])).toEqual(keys)
})

test.each<[string, StageObservation[], string[]]>([
  ['failed at first sight', [stages([3, 'failed', 'A'])], []],
  [
    'in review for two runs',
    [stages([6, 'running', 'A']), stages([6, 'needs_review', 'A']), stages([6, 'needs_review', 'B'])],
    ['p:6:needs_review:A', 'p:6:needs_review:B'],
  ],
  ['that an agent mends', [stages([9, 'running', 'A']), mended(9, 'failed', 'A')], []],
  [
    'that an agent couldn’t mend',
    [stages([9, 'running', 'A']), mended(9, 'failed', 'A'), stages([9, 'failed', 'A'])],
    ['p:9:failed:A'],
  ],
  [
    'in review again, without a run',
    [stages([6, 'running']), stages([6, 'needs_review']), stages([6, 'done']), stages([6, 'needs_review'])],
    ['p:6:needs_review:#1', 'p:6:needs_review:#3'],
  ],
])('needs a person: a stage %s', (_, observations, keys) => {
  expect(keysOf(observations, ['needs_review', 'failed'])).toEqual(keys)
})

test('a list of projects names those to read again, and the read tells what it knew', () => {
  const { observe, reset } = watchTurns()
  const activity = { stageNumber: 2, runNumber: 4, reason: 'No space left.', at: '2026-03-05T10:00:00Z' }
  observe(cards(['done', 'running']))
  const hint = cards(['done', 'failed'], activity)
  expect(observe(hint)).toEqual({ turns: [], reread: ['p'] })
  expect(observe(hint).reread).toEqual(['p'])
  expect(observe(project([1, 'done'], [2, 'failed', 'A'])).turns.map(attentionOf)).toMatchObject([
    {
      kind: 'failed',
      projectName: 'Shop',
      repository: 'acme/shop',
      stageKind: 'features',
      runNumber: 4,
      reason: 'No space left.',
    },
  ])
  expect(observe(hint).reread).toEqual([])
  reset()
  expect(observe(project([2, 'failed', 'B'])).turns).toEqual([])
})

test('only so many events are remembered', () => {
  const { observe } = watchTurns({ maxKeys: 2 })
  const finish = (number: number) => {
    observe(stages([number, 'running']))
    return observe(stages([number, 'done', 'A'])).turns.length
  }
  expect([finish(1), finish(1), finish(2), finish(1)]).toEqual([1, 0, 1, 1])
})

const ALL_DONE = Array.from({ length: 10 }, (_, index): Facts => [index + 1, 'done', 'A'])
test.each<[string, StageObservation[], string]>([
  [
    'with all stages known',
    [project([4, 'running'], [5, 'not_started'])],
    'Shop — the stage finished successfully. Next up: Stage 05 · Stage 5.',
  ],
  [
    'with a list alone',
    [cards(Array<StageStatus>(5).fill('running'))],
    'Shop — the stage finished successfully. Next up: Stage 05.',
  ],
  ['of a project nobody knows', [], 'The stage finished successfully.'],
  [
    'as the last one',
    [project(...ALL_DONE.map((facts): Facts => (facts[0] === 4 ? [4, 'running'] : facts)))],
    'Shop — the stage finished successfully. Every stage of the pipeline is done.',
  ],
])('a stage that finishes %s', (_, before, body) => {
  const { observe } = watchTurns()
  for (const seen of before) observe(seen)
  const [done] = observe(approved(4, 'done', 'B')).turns.map(completionOf)
  expect(completionMessage(done!)).toEqual({ title: 'Stage 04 completed — Stage 4', body })
})
