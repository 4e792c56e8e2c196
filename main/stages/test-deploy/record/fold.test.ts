/*
 * Writes events as log chunks, parses them back and folds them into a record, as happens when a
 * log is read again. What comes out may depend neither on the order of the lines nor on the kind
 * of run that wrote them, and lines that can't be understood must leave the record as it was.
 */
import { beforeAll, expect, test } from 'vitest'
import { remember } from '../../../core/process'
import { parseLine } from '../../common/log'
import { deployment, memory, planFor } from '../for-tests'
import type { Stage08Event } from '../records'
import { fold, planOf, stepEvent } from './fold'
import { eventChunk } from './log'

// From here on `acme-shop` counts as a secret, while the story below uses it both in a step's
// detail and within container names.
beforeAll(() => remember('a password', 'acme-shop'))

const newest = deployment({ id: 'new' })
const plan = (id: string, container: string): Stage08Event => ({
  type: 'plan',
  plan: planFor(deployment({ id }), { container }),
})
/**
 * Two of the six events belong to the deployment `old`. The record's newest is `new`, so `fold`
 * drops them and four remain.
 */
const STORY: Stage08Event[] = [
  plan('new', 'acme-shop-1'),
  { type: 'step', deploymentId: 'new', key: 'push', status: 'succeeded', detail: 'acme-shop', fact: null },
  { type: 'canceled', deploymentId: 'old' },
  plan('old', 'old'),
  { type: 'cleanup', deploymentId: 'new', stopped: ['a'], removed: [] },
  plan('new', 'acme-shop-2'),
]

test('what is read again is what was seen when it happened, in whichever order and run it comes', () => {
  const told = [false, true].map(borrowed => {
    const lines = STORY.map(event => eventChunk(event, { isBorrowed: borrowed })).map(
      ({ text, ts }) => parseLine(text, ts, { run: 1 })!,
    )
    const read = (all: typeof lines) => {
      const record = memory({ deployments: [newest] })
      for (const line of all) fold(record, line)
      return record
    }
    const live = read(lines)
    // Backwards, and with the second half before the first.
    for (const order of [lines.toReversed(), [...lines.slice(3), ...lines.slice(0, 3)]]) {
      expect(read(order).events).toEqual(live.events)
    }
    expect(live.events.map(({ type }) => type)).toEqual(['plan', 'step', 'cleanup', 'plan'])
    // A name that leads to something stays as it is, also when it is somebody's password.
    expect(planOf(live)?.container).toBe('acme-shop-2')
    expect(stepEvent(live, 'push')?.detail).toBe('[redacted a password]')
    // The two rounds write their chunks at different times, so `ts` is left out before they are
    // compared.
    return live.events.map(({ ts, ...event }) => event)
  })
  expect(told[0]).toEqual(told[1])
})

test.each([
  '',
  'null',
  '{}',
  '{"type":"plan"}',
  '{"type":"plan","plan":{}}',
  '{"type":"step"}',
  '{"type":',
  '{"type":"plan","plan":{"deploymentId":"new","hostPort":"1$(reboot)"}}',
])('the line %j tells nothing', body => {
  // The last body names the newest deployment, so its id alone wouldn't keep it out.
  const record = memory({ deployments: [newest] })
  for (const kind of ['event', 'deploy', 'term']) {
    fold(record, { id: '', run: 1, seq: null, at: '', kind, body })
  }
  expect(record.events).toEqual([])
})

test('a preview is with whoever began last, also when the computer before wakes up', () => {
  const record = memory({ deployments: [newest] })
  const sign = (name: string, since: string, over = false) => {
    const event = { type: 'sign' as const, deploymentId: 'new', device: name, since, over }
    const { text, ts } = eventChunk(event, { isBorrowed: true })
    fold(record, parseLine(text, ts, { run: 1 })!)
    return record.events.map(each => each.type === 'sign' && `${each.device} ${each.over}`)
  }
  expect(sign('laptop', '1')).toEqual(['laptop false'])
  expect(sign('desktop', '2')).toEqual(['desktop false'])
  // The laptop signs last, but its `since` of 1 is before the desktop's 2, so the desktop stays.
  expect(sign('laptop', '1')).toEqual(['desktop false'])
  // With the same `since`, the later sign replaces the earlier one, which is how a computer tells
  // that it's done.
  expect(sign('desktop', '2', true)).toEqual(['desktop true'])
})
