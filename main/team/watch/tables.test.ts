/*
 * Checks the pure rules behind the watchers with tables, and the timing of repeated looks with
 * fake timers. Most rows give a state before and after, or a single input, with the exact words or
 * delay expected; null stands for silence. Small builders fill in a whole record, so that a row
 * names just what matters to it. The last test drives a look by hand: the test decides when each
 * look ends and what delay it asks for, then moves the clock and counts the calls.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { isMentioned } from '../../../common/mentions'
import type { StageView } from '../../core/bridge/stage-view'
import type { ProjectCard, Run, StageStatus } from '../../session/records'
import { holdWorkspace } from '../../session/workspace/active'
import type { TeamConversation } from '../records'
import { repeatLook, startBeat } from './beat'
import { createMessageDetector } from './message-detector'
import { watchDelay } from './pace'
import { standstillOf } from './questions'
import { whenExpires } from './tokens'

/**
 * Partial, so a row can override one field of the last message, such as its id, and keep the
 * defaults for the rest.
 */
type Last = Partial<NonNullable<TeamConversation['lastMessage']>>

/**
 * A null `last` stays null and means a conversation without messages, while `{}` gives the default
 * message m1 by ana.
 */
const direct = (unreadCount: number, last: Last | null): TeamConversation => ({
  id: 'c1',
  kind: 'direct',
  title: 'Ana',
  memberId: 'ana',
  project: null,
  unreadCount,
  updatedAt: '',
  lastMessage: last && {
    id: 'm1',
    kind: 'text',
    authorId: 'ana',
    authorName: 'Ana',
    preview: 'Hi',
    createdAt: '',
    ...last,
  },
})
/**
 * The spread comes first, so the fields after it turn the direct conversation into one about a
 * project. Its default author is still ana.
 */
const about = (unreadCount: number, last: Last): TeamConversation => ({
  ...direct(unreadCount, last),
  kind: 'project',
  title: 'Shop',
  memberId: null,
  project: { id: 'p', name: 'Shop', repository: '' },
})

// What counts is a new last message together with unread ones. From 1 unread to 3 with a new id,
// two have come: one is quoted and the other is "+1 more". From 3 to 1 with a new id, the older
// ones were read in between, so one is told. The same id tells nothing, however the count grows.
test.each<[string, TeamConversation | null, TeamConversation, string | null]>([
  ['two new ones', direct(1, {}), direct(3, { id: 'm3' }), 'Ana: Hi (+1 more)'],
  ['more unread, but the same last one', direct(1, {}), direct(3, {}), null],
  ['one, after the others were read', direct(3, {}), direct(1, { id: 'm2' }), 'Ana: Hi'],
  ['one that was read elsewhere', direct(1, {}), direct(0, { id: 'm2' }), null],
  ['the user’s own', direct(1, {}), direct(2, { id: 'm2', authorId: 'me' }), null],
  ['an event', direct(0, null), direct(1, { kind: 'event' }), null],
  ['a new conversation', null, direct(2, {}), 'Ana: Hi (+1 more)'],
  ['one about a project', about(0, {}), about(1, { id: 'm2', authorId: 'ben' }), 'Ana · Shop: Hi'],
  ['the user’s own there', about(1, {}), about(1, { id: 'm2', authorId: 'me' }), null],
  ['a nameless author', about(0, {}), about(1, { id: 'm2', authorName: ' ' }), 'A teammate · Shop: Hi'],
  ['no words', direct(0, null), direct(1, { preview: '' }), 'Ana: Sent a message'],
  ['lines', direct(0, null), direct(1, { preview: ' a\n b ' }), 'Ana: a b'],
])('of messages, %s', (_, before, after, told) => {
  const detector = createMessageDetector()
  // The first look at a workspace is the baseline: what is already unread there isn't told.
  expect(detector.observe(before ? [before] : [], 'home', 'me')).toEqual([])
  const notices = detector.observe([after], 'home', 'me')
  expect(notices.map(({ title, body }) => `${title}: ${body}`)).toEqual(told ? [told] : [])
  // Another workspace starts from a baseline of its own, so even nine unread messages there give
  // no notice.
  expect(detector.observe([direct(9, { id: 'm9' })], 'elsewhere', 'me')).toEqual([])
})

test.each([
  ['Ask @Ana Reis about it', 'Ana Reis', true],
  ['ask @ana reis', 'Ana Reis', true],
  ['@Anabel', 'Ana', false],
  ['@Anabel and @Ana.', 'Ana', true],
  ['Ana', 'Ana', false],
  ['@', '', false],
  ['Write to info@ana.example', 'Ana', false],
  ['(@Ana)', 'Ana', true],
  ['@Jonas/@Ana', 'Ana', true],
  ['Done.@Ana', 'Ana', true],
  ['-@Ana: the quay', 'Ana', true],
  ['谢谢@Ana', 'Ana', true],
  ['@Ana Maria Reis@Ana', 'Ana', true],
  ['https://halden.example/@ana', 'Ana', false],
  ['@Ana Maria Reis, please', 'Ana', false],
])('%j mentions %j: %s', (text, name, is) => expect(isMentioned(text, name, ['Ana Maria Reis'])).toBe(is))

// The busiest stage decides: one that is running or queued gives 20 s even beside one in review.
// Without such a stage, review and failure give 60 s, and everything else, also an empty list,
// gives 300 s.
test.each<[StageStatus[], number]>([
  [['done', 'running', 'needs_review'], 20],
  [['queued'], 20],
  [['done', 'needs_review', 'failed'], 60],
  [['done', 'not_started'], 300],
  [[], 300],
])('with %j the projects are listed every %i s', (stageStatuses, seconds) => {
  expect(watchDelay([{ stageStatuses } as ProjectCard])).toBe(seconds * 1000)
  // With true as the second argument the delay is 20 s, whatever the stages are doing.
  expect(watchDelay([{ stageStatuses } as ProjectCard], true)).toBe(20_000)
})

test.each([
  ['2026-03-08T09:00:00Z', 'expires in 3 days'],
  ['2026-03-05T20:00:00Z', 'expires within a day'],
  ['2026-03-05T09:00:00Z', 'has expired'],
  [null, 'is about to expire'],
])('a token that ends on %s %s', (expiry, words) => {
  // The fixed present makes the rounding visible: 71 hours ahead is 2.96 days, rounded up to 3; 10
  // hours ahead becomes 1; one hour ago rounds up to zero, which counts as expired.
  expect(whenExpires(expiry, Date.parse('2026-03-05T10:00:00Z'))).toBe(words)
})

const view = (status: StageStatus, run: Partial<Run>, more: Partial<StageView> & { error?: string } = {}) =>
  ({
    stage: { number: 2, name: 'Features', status },
    run,
    working: null,
    elsewhere: null,
    waits: null,
    ...more,
  }) as StageView

// Work in progress outweighs a wait, so a stage with both tells nothing. A plain review or a
// failed stage is silent here too; a review whose latest run failed is not.
test.each<[string, StageView, string | null]>([
  [
    'asks',
    view('running', {}, { waits: 'Your answers' }),
    'is waiting on you: It goes on after your answers.',
  ],
  ['has broken off', view('running', {}, { error: 'No space left.' }), 'has stopped: No space left.'],
  ['is at work', view('running', {}, { waits: 'Your answers', working: { since: '', activity: '' } }), null],
  ['is in review', view('needs_review', { status: 'needs_review' }, { waits: 'Your approval' }), null],
  [
    'is in review again after a failure',
    view('needs_review', { status: 'failed', error: { code: null, message: 'The limit is reached.' } }),
    'couldn’t be changed: The limit is reached.',
  ],
  ['has failed', view('failed', { status: 'failed' }), null],
])('of a stage here that %s', (_, seen, told) => {
  const standstill = standstillOf(seen)
  // Only the first colon is replaced, which puts the stage's name between the title and the body.
  // A null on either side stays null, so silence is compared as well.
  expect(standstill && `${standstill.title}: ${standstill.body}`).toBe(
    told && `Stage 02 ${told.replace(':', ' — Features:')}`,
  )
})

test('what is looked at in turns is never looked at twice at once, nor while nobody is signed in', async () => {
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    holdWorkspace(null)
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let end = (_: number) => {}
  const look = vi.fn(
    () =>
      new Promise<number>(resolve => {
        // Each look replaces `end`, so calling it finishes the latest look with the delay that it
        // asks for.
        end = resolve
      }),
  )
  const round = repeatLook(5000, look)
  startBeat()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(look).not.toHaveBeenCalled()
  holdWorkspace('home')
  // A whole minute passes, far more than the 5 s interval, but the first look is still pending and
  // so no second one starts.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(look).toHaveBeenCalledOnce()
  end(10_000)
  // The 10 s count from the end of the look: after 8 s nothing has happened, after 12 s the second
  // look has begun.
  await vi.advanceTimersByTimeAsync(8000)
  expect(look).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(4000)
  expect(look).toHaveBeenCalledTimes(2)
  // Asked for during a look, the 3 s hold against the 300 s that this look then returns: the third
  // look comes within 5 s.
  round.in(3000)
  end(300_000)
  await vi.advanceTimersByTimeAsync(5000)
  expect(look).toHaveBeenCalledTimes(3)
  look.mockRejectedValue(new Error('Trouble.'))
  end(1000)
  // The fourth look comes about a second later and fails. A failed look returns no delay, so the
  // next one waits about a minute: it is still missing after 59 s and there after 64 s.
  await vi.advanceTimersByTimeAsync(59_000)
  expect(look).toHaveBeenCalledTimes(4)
  await vi.advanceTimersByTimeAsync(5000)
  expect(look).toHaveBeenCalledTimes(5)
})
