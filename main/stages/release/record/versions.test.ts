/*
 * Checks which release counts as live, which one a rollback would bring back, and when release
 * notes are too old for the next version. The records are made in memory, with the newest
 * deployment first, and the clock is faked because the time to go back runs out.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Deployment } from '../../../deploy/records'
import { newEntry } from '../drive/plan'
import { entryFor, memory, release } from '../for-tests'
import type { Stage10Memory } from '../memory'
import { hasOldNotes, liveRelease, rollbackTarget } from './versions'

beforeEach(() => vi.useFakeTimers({ now: new Date('2026-01-02T00:00:00.000Z') }))
afterEach(() => vi.useRealTimers())

const v1 = release('v1')
const v2 = release('v2')
const v3 = release('v3')
/**
 * With null, the address was asked and nothing answers. That differs from `live` being null, where
 * nobody could ask and the records count instead.
 */
const running = (version: string | null): Stage10Memory['live'] => ({
  version,
  container: version && `plovin-shop-production-${version}`,
})
const failed = { ...v3, result: 'failed' as const }
/**
 * This one and `early` differ only in the step they stopped at: `hasAddress` decides by it whether
 * visitors may see v3 already.
 */
const cutOff = release('v3', { at: 'smoke_test', status: 'running' })
const early = release('v3', { at: 'start_container', status: 'running' })
/**
 * Has v1's tag under an id of its own. `originOf` follows it to v1, so it counts as being as old
 * as v1, and a version released after v1 can't pass for the one before it.
 */
const back = (more: Partial<Deployment> = {}): Deployment => ({
  ...release('v1', { id: 'dep_back', rollbackTargetDeploymentId: v1.id }),
  ...more,
})
const left = { ...v2, result: 'rolled_back' as const }

// The last two columns are the version shown and the one to go back to. When v0 answers, no
// release matches, so none is shown. There is no live release to be older than, then, and the
// newest passed version other than v0 is the target: v2.
test.each<[string, Deployment[], Stage10Memory['live'], string | null, string | null]>([
  ['only one was released', [v1], running('v1'), 'v1', null],
  ['the next one is live', [v2, v1], running('v2'), 'v2', 'v1'],
  ['the proxy can’t be asked', [v2, v1], null, 'v2', 'v1'],
  ['one has failed since', [failed, v2, v1], running('v2'), 'v2', 'v1'],
  ['one was cut off before the switch', [early, v2, v1], null, 'v2', 'v1'],
  ['one was cut off behind the switch', [cutOff, v2, v1], null, 'v3', 'v2'],
  ['the one that failed is what visitors see', [failed, v2, v1], running('v3'), 'v3', 'v2'],
  ['nothing answers', [early, v2, v1], running(null), null, 'v2'],
  ['somebody went back', [back(), left, v1], running('v1'), 'v1', null],
  ['the next one came after a way back', [v3, back(), left, v1], running('v3'), 'v3', 'v1'],
  // The records still tell of v2: a way back must not lead there.
  [
    'a way back was cut off behind its end',
    [back({ result: 'in_progress' }), v2, v1],
    running('v1'),
    'v1',
    null,
  ],
  ['something else answers', [v2, v1], running('v0'), null, 'v2'],
])('when %s', (_when, deployments, live, shown, target) => {
  const record = memory({ deployments, live })
  expect(liveRelease(record)?.deployment.imageTag ?? null).toBe(shown)
  expect(rollbackTarget(record)?.imageTag ?? null).toBe(target)
})

test('a version can be brought back for seven days after the next one took its place', () => {
  const deployments = [v2, v1]
  const since = Date.parse(v2.finishedAt!)
  // v1 is kept from the end of v2, which took its place. The limit itself still counts:
  // 604,800,000 ms later v1 is offered, one millisecond after that it isn't.
  vi.setSystemTime(since + 7 * 86_400_000)
  expect(rollbackTarget(memory({ deployments }))).toBe(v1)
  vi.setSystemTime(since + 7 * 86_400_000 + 1)
  expect(rollbackTarget(memory({ deployments }))).toBeNull()
})

test('nothing is offered that went another way, or of which nobody knows how it was made', () => {
  const onVercel = { ...v1, route: 'vercel' as const }
  // The route is compared only after the nearest earlier version was picked, so no older one is
  // looked for instead.
  expect(rollbackTarget(memory({ deployments: [v2, onVercel] }))).toBeNull()
  const byWorkflow = [v2, v1].map(each => ({ ...each, route: 'github_actions' as const }))
  expect(rollbackTarget(memory({ deployments: byWorkflow }))).toBeNull()
  expect(rollbackTarget(memory({ deployments: [v2, v1], entries: {} }))).toBeNull()
})

test('a release isn’t called by the number of the one before when nobody has written notes for it', () => {
  const calledWith = (updatedAt: string) => {
    const record = memory({ deployments: [v1], notes: { version: 'v1.5.0', body: 'Tickets', updatedAt } })
    return newEntry(record, v2, { version: 'v2', image: 'acme/shop:v2', sha: null }).called
  }
  // `hasOldNotes` compares the ISO times as text: 2020 sorts before v1's creation, 2030 after it.
  expect(calledWith('2020-01-01T00:00:00.000Z')).toBeNull()
  expect(calledWith('2030-01-01T00:00:00.000Z')).toBe('v1.5.0')
})

test('notes that were written for the next version are still its own after the live one went out once more', () => {
  const again = release('v1', { id: 'dep_again', createdAt: '2026-01-01T12:00:00.000Z' })
  const notes = { version: 'v1.6.0', body: 'Tickets', updatedAt: '2026-01-01T11:00:00.000Z' }
  const first = { ...v1, createdAt: '2026-01-01T10:00:00.000Z' }
  const record = memory({ deployments: [again, first], notes })
  // The notes are from 11:00 and `again` from 12:00, so they look old. Once its entry says
  // `redeploy`, it is skipped and `first` from 10:00 counts, which is older than the notes.
  expect(hasOldNotes(record)).toBe(true)
  record.entries[again.id] = { ...entryFor(again), redeploy: true }
  expect(hasOldNotes(record)).toBe(false)
})
