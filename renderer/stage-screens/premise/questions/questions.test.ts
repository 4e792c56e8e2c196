/*
 * Checks both ends of a question's way: how it is cut out of a message, and how the user's draft
 * becomes an answer. The first group passes whole messages to `splitQuestions` and looks at the
 * remaining prose and the completed questions. The tests after it build questions and drafts by
 * hand and call the functions of `./questions` directly, without rendering a component. They share
 * only the two builders and no changing state, so they can run in any order.
 */
import { describe, expect, test } from 'vitest'
import { type Question, splitQuestions } from '../../../../common/question-cards'
import {
  answered,
  emptyDraft,
  formatAnswer,
  moveItem,
  OTHER,
  picksAfter,
  picksWithOwnAnswer,
  type QuestionDraft,
} from './questions'

/**
 * Takes any value, so that bodies of the wrong shape can be tested, too.
 */
const block = (body: unknown) => `\`\`\`plovin-questions\n${JSON.stringify(body)}\n\`\`\``

describe('the questions of a message', () => {
  test('are taken out of it and completed', () => {
    const first = block({
      questions: [
        { title: ' Scope ', question: ' Which? ', kind: 'single', options: ['A', ' ', 3, 'B'], other: 1 },
        { question: '  ' },
        { question: 'Order?', kind: 'rank', options: ['A'], other: true, optional: true },
        { id: 'own', question: 'Why?', kind: 'multiple', options: [] },
      ],
    })
    // `$&` has a special meaning in the replacement text of `String.replace`; here it must come
    // through unchanged.
    const { prose, questions } = splitQuestions(`Before.\n\n${first}\n\nAfter $& that.`)
    expect(prose).toBe('Before.\n\n\n\nAfter $& that.')
    // A missing id comes from the place in the block: the blank second question is dropped, yet
    // the next one is still `q3`. "multiple" without options turns into "text", and "rank" loses
    // its `other`.
    expect(questions).toEqual([
      {
        id: 'q1',
        title: 'Scope',
        question: 'Which?',
        kind: 'single',
        options: ['A', 'B'],
        other: true,
        optional: false,
      },
      { id: 'q3', question: 'Order?', kind: 'rank', options: ['A'], other: false, optional: true },
      { id: 'own', question: 'Why?', kind: 'text', options: [], other: false, optional: false },
    ])
  })

  test('of a second block stay text', () => {
    const second = block({ questions: [{ question: 'Two?' }] })
    const { prose, questions } = splitQuestions(`${block({ questions: [{ question: 'One?' }] })}\n${second}`)
    expect(questions).toHaveLength(1)
    expect(prose).toBe(second)
  })

  test.each([
    'No questions here.',
    '```plovin-questions\n{ "questions": [\n```',
    block(null),
    block({ questions: { question: 'Which?' } }),
    block({ questions: [{ title: 'No question' }, null] }),
  ])('are none in %j', text => expect(splitQuestions(text)).toEqual({ prose: text, questions: null }))

  // The block is opened but never closed. A pattern that backtracks over the long run of blanks
  // could take far longer than a second.
  test('are looked for without standing still, however odd the text', () => {
    const text = `\`\`\`plovin-questions${' \n'.repeat(100_000)}`
    const begin = performance.now()
    splitQuestions(text)
    expect(performance.now() - begin).toBeLessThan(1000)
  })
})

const question = (kind: Question['kind'], more: Partial<Question> = {}): Question => ({
  id: 'q1',
  question: 'Which?',
  kind,
  options: kind === 'text' ? [] : ['A', 'B', 'C'],
  other: false,
  optional: false,
  ...more,
})

test.each<[Question['kind'], Partial<QuestionDraft>, string | null]>([
  ['text', { text: ' because ' }, 'because'],
  ['text', { text: '  ' }, null],
  ['rank', {}, '1. A · 2. B · 3. C'],
  ['rank', { order: [2, 0, 1] }, '1. C · 2. A · 3. B'],
  ['single', {}, null],
  ['single', { picked: [OTHER], other: '  ' }, null],
  ['single', { picked: [1], other: 'left over' }, 'B'],
  ['multiple', { picked: [2, 0, OTHER], other: ' D ' }, 'C, A, Other: D'],
  ['multiple', { picked: [2], skipped: true }, null],
])('a %s question with %j is answered by %j', (kind, draft, answer) => {
  // Each case names only the fields that matter to it; the others come from the empty draft.
  const all = { ...emptyDraft(question(kind)), ...draft }
  expect(formatAnswer(question(kind), all)).toBe(answer)
  // The skipped case has an option picked, so it counts as answered although its formatted answer
  // is null.
  expect(answered(question(kind), all)).toBe(answer !== null || all.skipped)
})

test('one own answer takes the place of an option, several stand beside it', () => {
  const draft = { ...emptyDraft(question('single')), picked: [1] }
  expect(picksWithOwnAnswer(question('single'), draft, 'D')).toEqual([OTHER])
  expect(picksWithOwnAnswer(question('multiple'), draft, 'D')).toEqual([1, OTHER])
  // Emptying the field takes `OTHER` out and keeps option 1.
  expect(picksWithOwnAnswer(question('multiple'), { ...draft, picked: [1, OTHER] }, ' ')).toEqual([1])
  expect(picksAfter(question('multiple'), draft, 1)).toEqual([])
  expect(picksAfter(question('single'), draft, 1)).toEqual([1])
})

// The target index counts after the item is taken out: moving 0 to 2 leaves [1, 2], then puts 0 at
// the end. Targets outside the list change nothing.
test.each([
  [0, 2, [1, 2, 0]],
  [2, 0, [2, 0, 1]],
  [0, -1, [0, 1, 2]],
  [2, 3, [0, 1, 2]],
])('moving the option at %i to %i gives %j', (from, to, order) =>
  expect(moveItem([0, 1, 2], from, to)).toEqual(order),
)
