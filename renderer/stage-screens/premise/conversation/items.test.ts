/*
 * Checks how a list of entries becomes what the conversation shows. `shape` sends entries through
 * `pairQuestions` and then `pendingQuestions`, and boils the result down to a short string and a
 * boolean that the table of cases can compare. Repeated errors are tested apart from that, on
 * paired items.
 */
import { expect, test } from 'vitest'
import { asking, conversationOf, type EntryInput } from '../../for-tests'
import { pairQuestions, pendingQuestions, withoutRepeatedErrors } from './items'

const ASK = asking('First:', [{ question: 'Which?' }])
/**
 * Pairing goes by order and doesn’t compare ids, so this one entry can answer whichever `ASK` is
 * open.
 */
const ANSWER: EntryInput = { kind: 'answers', items: [{ id: 'q1', question: 'Which?', answer: 'This' }] }
const SAY = { kind: 'user', text: 'Something else.' } as const
const TOOL = { kind: 'tool', text: 'Read a file' } as const
const FAILED = { kind: 'note', tone: 'error', text: 'It broke.' } as const

/** "?" for questions without an answer, "!" with one, else the kind. */
const shape = (...entries: Parameters<typeof conversationOf>) => {
  const items = pairQuestions(conversationOf(...entries))
  const shown = items.map(({ entry, questions, ...item }) => {
    // Only question items have `answers`, so the `in` check has to come before it is read.
    if (questions) return 'answers' in item && item.answers ? '!' : '?'
    return entry.kind
  })
  return [shown.join(' '), pendingQuestions(items) !== null]
}

// In the last case `SAY` closes the question. `ANSWER` then finds none open and stays an item of
// its own, and nothing is pending because the newest item that counts is the user’s.
test.each<[string, EntryInput[], unknown]>([
  [
    'an answer joins its question, past what the agent did meanwhile',
    [ASK, TOOL, FAILED, ANSWER],
    ['! tool note', false],
  ],
  ['an answer belongs to the newest question', [ASK, ASK, ANSWER], ['? !', false]],
  ['the newest question waits', [ASK, ANSWER, ASK, TOOL], ['! ? tool', true]],
  ['words of the user’s own settle a question', [ASK, SAY, ANSWER], ['? user answers', false]],
])('%s', (_, entries, expected) => expect(shape(...entries)).toEqual(expected))

test('an error that came again, or is shown anyway, is said once', () => {
  const items = pairQuestions(conversationOf(SAY, FAILED))
  expect(withoutRepeatedErrors(items, 'It broke.')).toHaveLength(1)
  // Of the two errors in a row the first goes, since the next one says the same. The last error
  // stays because `null` follows it, which leaves four of five items.
  const again = pairQuestions(conversationOf(SAY, FAILED, FAILED, SAY, FAILED))
  expect(withoutRepeatedErrors(again, null).map(({ entry }) => entry.kind)).toEqual([
    'user',
    'note',
    'user',
    'note',
  ])
  expect(withoutRepeatedErrors(items, 'Something else broke.')).toHaveLength(2)
  expect(withoutRepeatedErrors(items, null)).toHaveLength(2)
})
