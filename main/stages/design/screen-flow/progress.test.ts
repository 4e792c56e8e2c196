/*
 * Replays short logs of a run through progressAfter and checks where the request then stands. Each
 * row lists JSON lines in the order they were logged, and the expected state is compared whole, so
 * a wrong `since` or `turnEnd` fails a row as surely as a wrong step. The rows share the fixtures
 * below, and differ in where the log breaks off or what follows.
 */
import { expect, test } from 'vitest'
import type { LogEvent } from '../../common/log'
import { type Progress, progressAfter } from './progress'

const list = { screens: [], flows: [], gaps: [], components: [], breakpoints: [] }
/**
 * Comes back as `turnEnd` in the state after a drawn event. The last row leaves it out, and
 * expects null there.
 */
const over = { design: 'd1', endedAt: 7 }

const INPUTS = '{"type":"inputs","scope":{"kind":"all","feedback":null}}'
const BEGUN = '{"type":"begun","commit":"c1"}'
const TURN = '{"type":"turn","ok":true}'
const DRAWN = JSON.stringify({ type: 'drawn', inventory: list, over })
const READ = JSON.stringify({ type: 'inventory', ...list, design: 'd2', sync: false })
/**
 * Differs from READ in `sync`, which makes progressAfter keep the state it had: after a failed
 * turn it stays at ended and doesn't become read.
 */
const SYNCED = JSON.stringify({ type: 'inventory', ...list, design: 'd3', sync: true })

test.each<[string, string[], Progress]>([
  ['nobody has drawn anything', [INPUTS], { step: 'asked' }],
  ['it ended while an agent drew', [INPUTS, BEGUN], { step: 'drawing', since: 'c1' }],
  ['the next request finds what that has left', [INPUTS, BEGUN, INPUTS], { step: 'drawing', since: 'c1' }],
  ['that was put aside', [INPUTS, BEGUN, '{"type":"cleared"}'], { step: 'ended', since: 'c1' }],
  ['a turn has failed', [INPUTS, BEGUN, TURN, SYNCED], { step: 'ended', since: 'c1' }],
  [
    'it ended before the reading',
    [INPUTS, BEGUN, TURN, DRAWN],
    { step: 'drawn', list, turnEnd: over, since: 'c1' },
  ],
  ['the drawing is gone', [INPUTS, BEGUN, TURN, DRAWN, '{"type":"lost"}'], { step: 'drawing', since: 'c1' }],
  ['nobody has read it', [INPUTS, BEGUN, TURN, DRAWN, INPUTS], { step: 'ended', since: 'c1' }],
  ['it ended before the upload', [INPUTS, BEGUN, TURN, DRAWN, READ], { step: 'read' }],
  ['all of it is done', [INPUTS, BEGUN, TURN, DRAWN, READ, SYNCED, INPUTS], { step: 'asked' }],
  [
    'a log tells neither of the commit nor of the file before',
    [INPUTS, '{"type":"begun"}', TURN, JSON.stringify({ type: 'drawn', inventory: list })],
    { step: 'drawn', list, turnEnd: null, since: null },
  ],
])('the log of a run tells that %s', (_, log, progress) => {
  const events = log.map(text => JSON.parse(text) as LogEvent)
  // The state of one event is the input of the next. For BEGUN, TURN, DRAWN, READ it goes through
  // drawing, ended and drawn to read.
  expect(events.reduce<Progress>(progressAfter, { step: 'asked' })).toEqual(progress)
})
