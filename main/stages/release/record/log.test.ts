/*
 * Sends events through the text of a run's log and back: `eventChunk` writes them, `parseLine` and
 * `eventIn` read them, and `fold` brings them into a record. Entries with impossible fields have
 * to come back as null, and broken lines must leave the record as it was. A secret that is also
 * part of the container names is registered before the tests, so reading an entry back shows too
 * that masking leaves its names alone.
 */
import { beforeAll, expect, test } from 'vitest'
import { remember } from '../../../core/process'
import type { Change } from '../../../deploy/way-back/records'
import { parseLine } from '../../common/log'
import { entryFor, memory, release } from '../for-tests'
import type { ReleaseEntry, Stage10Event } from '../records'
import { fold } from './fold'
import { eventChunk, eventIn } from './log'

// A secret that is a part of names: redacted, they would lead nowhere.
beforeAll(() => remember('a password', 'acme-shop'))

const v1 = release('v1')
/**
 * The address ::1 makes sure that an IPv6 host, colons included, is accepted on the way back.
 */
const CHANGES: Change[] = [
  { kind: 'container', name: 'acme-shop-v0' },
  {
    kind: 'proxy',
    name: 'shop.example.com',
    before: { forwardHost: '10.0.0.5', forwardPort: 24_000 },
    now: { forwardHost: '::1', forwardPort: 24_001 },
  },
]
const entry = (change: Partial<ReleaseEntry['plan']> = {}): ReleaseEntry =>
  entryFor(v1, { container: 'acme-shop-v1', changes: CHANGES, ...change })
const chunkOf = (entry: ReleaseEntry) => eventChunk({ type: 'release', deploymentId: v1.id, entry })
/**
 * The line itself has to parse, otherwise this throws. A null therefore means that `eventIn`
 * refused the event.
 */
const read = ({ text, ts }: ReturnType<typeof eventChunk>) => eventIn(parseLine(text, ts)!)

test('a release is read back as it was written, but for its migration command', () => {
  const written = entry()
  written.config = { ...written.config, migrationCommand: 'PGPASSWORD=hunter2 migrate' }
  const chunk = chunkOf(written)
  // Nobody has registered hunter2 as a secret, so masking wouldn't remove it. It is missing
  // because the command is left out.
  expect(chunk.text).not.toContain('hunter2')
  const config = { ...written.config, migrationCommand: null }
  expect(read(chunk)).toMatchObject({ type: 'release', entry: { ...written, config } })
})

// Each row spoils one field of an entry that is otherwise readable, so the null is due to that
// field. Among them are shell syntax, values with a leading dash that a command would take for
// options, and 70000, which is above the highest port, 65535.
test.each<[string, Partial<ReleaseEntry['plan']>]>([
  ['a container', { container: 'a; reboot' }],
  ['an option for a container', { container: '--privileged' }],
  ['an image', { image: '$(reboot)' }],
  ['an option for an image', { image: '-v/:/host' }],
  ['a version', { version: '../../etc' }],
  ['a port', { hostPort: '80; reboot' as unknown as number }],
  ['a port that there isn’t', { hostPort: 70_000 }],
  ['an address', { hostname: 'evil.example/x' }],
  ['the proxy’s way', { forwardHost: '10.0.0.5 evil' }],
  ['a commit', { sha: '--upload-pack=x' }],
  ['the container before', { previous: { container: '`reboot`', version: null, port: null } }],
  ['something to put back', { changes: [{ kind: 'container', name: '$(reboot)' }] }],
  ['another deployment', { deploymentId: 'dep_v2' }],
])('a log that names %s that can’t be is not believed', (_what, change) => {
  expect(read(chunkOf(entry(change)))).toBeNull()
})

// `constructor` and `toString` exist on every plain object, so a lookup that doesn't check for own
// keys would find them.
test.each([
  'plovin:event {"type":"release","deploymentId":"dep_v1","entry":null}',
  'plovin:event {"type":"step","deploymentId":"dep_v1","key":"constructor","status":"failed","detail":null}',
  'plovin:event {"type":"toString"}',
  'plovin:event {"type":"sign","deploymentId":"dep_v1","device":"d","since":"soon","over":false}',
  'plovin:event nonsense',
])('%s is passed over', text => {
  const record = memory({ deployments: [v1] })
  // A copy, because comparing the entries with themselves would hide a change made in place.
  const before = structuredClone(record.entries)
  fold(record, parseLine(text, '2026-01-01T00:00:00.000001Z')!)
  expect([record.events, record.entries]).toEqual([[], before])
})

test('the newest word on a release counts, in whichever order the lines come', () => {
  const record = memory({ deployments: [v1] })
  const events: Stage10Event[] = [
    { type: 'release', deploymentId: v1.id, entry: entry() },
    { type: 'step', deploymentId: v1.id, key: 'push', status: 'skipped', detail: 'None.' },
    { type: 'release', deploymentId: v1.id, entry: entry({ hostPort: 24_001, changes: [] }) },
  ]
  // The stamps are taken in the order of the list, so the release with port 24001 is the newest.
  const lines = events.map(event => {
    const { text, ts } = eventChunk(event)
    return parseLine(text, ts)!
  })
  // Fed newest first, the older release comes last and must not replace the newer one.
  for (const line of lines.toReversed()) fold(record, line)
  expect(record.entries[v1.id]?.plan).toMatchObject({ hostPort: 24_001, changes: [] })
  // Two of three remain, sorted by time: the older release has given way to the newer.
  expect(record.events.map(({ type }) => type)).toEqual(['step', 'release'])
})
