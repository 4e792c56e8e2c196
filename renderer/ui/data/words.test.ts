/*
 * Checks the exact words shown for an available update, a support session, recent runs and the
 * week's run count. The update cases share one idle snapshot: each lays a few changed fields over
 * it and compares only the copy fields that it names. Wherever a text depends on the present
 * moment, that moment is passed in, so the results don't move with the real clock.
 */
import { expect, test } from 'vitest'
import type { RemoteSupportStatus } from '../../../main/mcp-support/records'
import type { Run } from '../../../main/session/records'
import type { UpdateError, UpdateSnapshot } from '../../../main/updates/records'
import { highlightOf, recentFromRuns, runDetail, weekRunCount } from './ecosystem'
import { OFF_STATUS } from './remote-support'
import * as support from './remote-support-words'
import { updateCopy } from './updates'

/**
 * Holds just the fields that `updateCopy` reads, hence the cast. The size is 12 × 1,048,576 bytes,
 * which reads as "12 MB". A failure counts only when its version equals this one.
 */
const available = {
  version: '2.0.0',
  currentVersion: '1.4.2',
  mandatory: false,
  artifact: { size: 12 * 2 ** 20 },
} as UpdateSnapshot['available']
/**
 * Not retryable and without a code, so `updateCopy` offers "Try again" for it only when the
 * download is ready, and "Download again" otherwise.
 */
const failure = { message: 'The disk is full.', retryable: false } as UpdateError
const idle = {
  canInstall: true,
  currentVersion: '1.4.2',
  check: { error: null },
  available,
  download: { status: 'idle' },
  apply: { status: 'idle' },
} as UpdateSnapshot
/**
 * Null stands for unknown progress and must stay apart from 0, which is still shown as "0%".
 */
const downloading = (percent: number | null) =>
  ({ status: 'downloading', percent }) as UpdateSnapshot['download']
const mandatory = { ...available!, mandatory: true }
/**
 * Without a size, the "You have 1.4.2" line drops its second part, and a download of unknown
 * progress falls back to a fixed sentence.
 */
const ofUnknownSize = { ...available!, artifact: { size: null } } as UpdateSnapshot['available']

// The order of the branches in `updateCopy` matters here: a failed step is looked at before a
// ready download, so a ready installer whose installation failed says "Try again", not "Install
// and restart".
test.each<[Partial<UpdateSnapshot>, Partial<ReturnType<typeof updateCopy>>]>([
  [{}, { title: '2.0.0 is available', subtitle: 'You have 1.4.2 · 12 MB.', primary: 'Install and restart' }],
  [
    { canInstall: false, available: ofUnknownSize },
    { subtitle: 'You have 1.4.2.', primary: 'Download' },
  ],
  [{ download: downloading(0) }, { subtitle: '0% of 12 MB', later: 'Cancel' }],
  [{ download: downloading(null), available: ofUnknownSize }, { subtitle: 'Download in progress.' }],
  [{ download: downloading(5), available: mandatory }, { later: null }],
  [
    { download: { status: 'ready', version: '2.0.0' }, canInstall: false },
    { primary: 'Close', later: null },
  ],
  [
    { download: { status: 'failed', version: '2.0.0', error: failure } },
    { title: 'Couldn’t install 2.0.0', subtitle: 'The disk is full.', primary: 'Download again' },
  ],
  [
    {
      download: { status: 'ready', version: '2.0.0' },
      apply: { status: 'failed', version: '2.0.0', error: failure },
    },
    { primary: 'Try again', body: 'The installer wasn’t applied. You can try again.' },
  ],
  // The repaired version isn’t the one that failed.
  [
    { apply: { status: 'failed', version: '1.9.0', error: failure } },
    {
      title: '2.0.0 is available',
      body: expect.stringMatching(/^The disk is full\. Download the installer/),
    },
  ],
  // What is known can be installed, whether or not the server answers now.
  [{ check: { ...idle.check, error: failure } }, { title: '2.0.0 is available' }],
  [{ apply: { status: 'installing', version: '2.0.0' } }, { primary: 'Restarting…', later: null }],
])('an update with %o says so', (state, copy) => {
  // The spread is shallow: a case replaces `download`, `apply` or `check` as a whole, so it has to
  // give every field that its branch reads.
  expect(updateCopy({ ...idle, ...state })).toMatchObject(copy)
})

test('the end of a support session is counted down in whole seconds', () => {
  const now = Date.parse('2026-03-05T12:00:00Z')
  const inSeconds = (seconds: number) =>
    support.endsInLabel(new Date(now + seconds * 1000).toISOString(), now)
  // 3725 seconds are 1 h, 2 min and 5 s, and hours appear only when there are some. A session past
  // its end stays at zero, while 200 ms left still count as a second.
  expect([90, 3725, -5, 0.2].map(inSeconds)).toEqual([
    'Ends in 01:30',
    'Ends in 1:02:05',
    'Ends in 00:00',
    'Ends in 00:01',
  ])
  // A time that can't be read gives null, so that the caller can leave the label out.
  expect(support.endsInLabel('soon', now)).toBeNull()

  const staff = { name: 'Rui Sá', email: 'rui@plovin.example', at: '' }
  const attached: RemoteSupportStatus = { ...OFF_STATUS, phase: 'attached', staff }
  expect(support.sessionLine(attached, now)).toBe('On · Rui Sá is connected')
  // The end is 90 seconds after `now`. Without a staff member the line falls back to a general
  // name, and the countdown begins in lower case because it stands mid-line.
  expect(support.sessionLine({ ...attached, staff: null, expiresAt: '2026-03-05T12:01:30Z' }, now)).toBe(
    'On · Plovin support is connected · ends in 01:30',
  )
})

// A name that merely repeats the address, whatever its case, is not shown twice, and a blank part
// leaves no empty brackets behind.
test.each([
  [{ name: ' Rui Sá ', email: 'rui@plovin.example' }, 'Rui Sá (rui@plovin.example)'],
  [{ name: 'RUI@plovin.example', email: 'rui@plovin.example' }, 'rui@plovin.example'],
  [{ name: ' ', email: 'rui@plovin.example' }, 'rui@plovin.example'],
  [{ name: 'Rui Sá', email: '' }, 'Rui Sá'],
])('%o is named %s', (staff, named) => expect(support.staffWho(staff)).toBe(named))

test('recent runs are told with their place, and skipped before they begin', () => {
  // `finishedAt` is null, so the expected `at` is the start. The space in the id shows that it is
  // encoded in the address, as `run%201`.
  const run = {
    id: 'run 1',
    stageNumber: 3,
    status: 'failed',
    startedAt: '2026-03-05T12:00:00Z',
    finishedAt: null,
  }
  const recent = recentFromRuns([run, { ...run, id: 'later', startedAt: null }] as Run[], {
    workspaceId: 'wks_1',
    workspaceName: 'Halden Works',
    manyWorkspaces: true,
    projectOf: () => ({ stageName: 'Visual identity', repository: 'halden/tidewatch' }),
  })
  // `toEqual` compares the whole list, so the run without a start would fail the test if it were
  // kept.
  expect(recent).toEqual([
    {
      id: 'run 1',
      title: '03 · Visual identity em halden/tidewatch',
      detail: 'Halden Works · Execução com falha',
      at: run.startedAt,
      url: 'plovin-sdlc://runs/run%201?workspace=wks_1',
    },
  ])
  expect(runDetail('done', null, 1)).toBe('Execução concluída · 1 comentário')
})

test('a week of runs begins on Monday at midnight', () => {
  // Months count from zero, so 2 is March. The parts are local time, which puts the week's border
  // at local midnight in any time zone.
  const at = (day: number, hour: number) => ({
    startedAt: new Date(2026, 2, day, hour).toISOString(),
    finishedAt: null,
  })
  const sunday = new Date(2026, 2, 8, 23)
  // March 1, 2026 is a Sunday and belongs to the week before. Monday the 2nd at 0:00 is the very
  // first moment that counts, and Sunday the 8th still belongs to it: two runs.
  expect(weekRunCount([at(1, 23), at(2, 0), at(8, 12)], sunday)).toBe(2)
  expect([0, 1, 2].map(highlightOf)).toEqual([null, '1 execução nesta semana', '2 execuções nesta semana'])
})
