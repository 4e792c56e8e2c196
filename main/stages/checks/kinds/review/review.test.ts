/*
 * Tests the LLM review from the inside out: first how an answer is parsed, then how its items are
 * judged, and last whole reviews in a real checkout with scripted agent turns. The first half
 * works on plain values and needs no repository. In the second half the steps of a test share one
 * checkout and build on each other, so their order matters: later rounds refer to the commit of
 * the first, and changes to the files stay until they are undone.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { resolveTestingPolicy } from '../../../../core/bridge/testing-policy'
import { finding } from '../../findings/finding'
import type { NewFinding } from '../../records'
import { reviewContext } from '../../run/context'
import { parseReview, reviewItem, verdictsOf } from './answer'
import { testReviews } from './for-tests'
import { classify, judgeReview, type ReviewRound } from './judge'

const json = (value: unknown) => `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``
/**
 * Takes the place of the path lookup that `judgeReview` expects: paths stay as they are, and an
 * empty one becomes null.
 */
const same = (path: string | null) => path || null

const EMPTY = { summary: 'Fine.', findings: [] }
/**
 * The hint contains a fenced block with an empty list of findings. A parser that took this inner
 * block for the answer would lose the real finding. `JSON.stringify` escapes the line breaks, so
 * the inner fence stands in the middle of a line.
 */
const REAL = { findings: [{ title: 'Checkout crashes', fixHint: 'Use:\n```json\n{"findings": []}\n```' }] }

// Titles are those of the findings that must come out; null means that the text has no answer at
// all, which is not the same as an empty list. JSON counts as an answer by its list of findings,
// so a quoted package.json is passed over.
test.each([
  ['the last block', `${json(EMPTY)}\nand then\n${json(REAL)}`, ['Checkout crashes']],
  [
    'a block behind which other JSON stands',
    `${json(REAL)}\n${json({ name: 'shop' })}`,
    ['Checkout crashes'],
  ],
  [
    'a block behind one that was never closed',
    `\`\`\`ts\nconst a = {\n\n${json(REAL)}`,
    ['Checkout crashes'],
  ],
  ['a block that ends with the text', json(REAL).slice(0, -3), ['Checkout crashes']],
  [
    'a block that closes in its last line',
    `In \`{id}\`:\n\`\`\`json\n${JSON.stringify(REAL)}\`\`\``,
    ['Checkout crashes'],
  ],
  ['JSON without a block', `So: ${JSON.stringify(REAL)}.`, ['Checkout crashes']],
  [
    'a quoted package.json',
    `It has\n${json({ name: 'shop', scripts: {} })}\n\`\`\`json\n{"findings": [}\n\`\`\``,
    null,
  ],
  ['findings that are no list', json({ findings: 'none' }), null],
  ['verdicts, but no findings', json({ verdicts: [] }), null],
  ['words', 'No gaps found.', null],
])('%s', (_, text, titles) => {
  const answer = parseReview(text)
  expect(answer?.findings.map(each => (each as { title: string }).title) ?? null).toEqual(titles)
})

// The second argument of `parseReview` marks a verification: a missing list of findings then
// becomes an empty one, but a value that is no list still spoils the answer.
test('a verification may leave new findings out, and may not garble them', () => {
  expect(parseReview(json({ verdicts: [] }), true)).toMatchObject({ verdicts: [], findings: [] })
  expect(parseReview(json({ verdicts: [], findings: 'one' }), true)).toBeNull()
  const verdicts = [
    { id: 'p2', status: 'fixed' },
    { id: 3, status: 'resolved' },
    { id: 'P9', status: 'resolved' },
    { id: 'P1', status: 'Resolved?' },
    { status: 'resolved' },
  ]
  // Four problems were reported. "p2" and 3 are accepted as names of the second and third, and
  // "fixed" counts as resolved. P9 is out of range and one verdict has no id, so both are ignored.
  // P1 has an unclear status and P4 no verdict: both stay open, since doubt never closes a
  // finding.
  expect(verdictsOf(verdicts, 4)).toEqual(['open', 'resolved', 'resolved', 'open'])
})

const FULL: ReviewRound = {
  isStrict: false,
  isVerifying: false,
  allowsNew: true,
  number: 1,
  previous: [],
  changed: null,
}
/**
 * The changed path has no "./", but the file in `BUG` does, so a row passes here only once its
 * path has been normalized.
 */
const VERIFY: ReviewRound = { ...FULL, isVerifying: true, number: 2, changed: new Set(['src/pay.js']) }
const BUG = { title: 'Pays twice', severity: 'high', kind: 'bug', file: './src/pay.js', line: 3 }

// Null expects a finding, a pattern the reason for a mere suggestion. The first doubt that applies
// wins: with unknown changes the file would also be "outside the changes", but the reason shown is
// that they are unknown.
test.each<[what: string, raw: object, round: ReviewRound, why: RegExp | null]>([
  ['a bug with its place', BUG, FULL, null],
  ['a medium one that says it blocks', { ...BUG, severity: 'MEDIUM', blocking: true }, FULL, null],
  ['a medium one that doesn’t say', { ...BUG, severity: 'medium' }, FULL, /didn’t say/],
  ['one that doesn’t block', { ...BUG, blocking: false }, FULL, /didn’t mark/],
  ['a low one', { ...BUG, severity: 'low', blocking: true }, FULL, /^Low impact \(low\)\.$/],
  ['polish', { ...BUG, kind: 'style' }, FULL, /improvement or polish/],
  ['a bug somewhere', { ...BUG, file: null }, FULL, /No evidence/],
  ['a feature that isn’t there', { ...BUG, kind: 'missing', file: '', feature: 'Coupons' }, FULL, null],
  ['something that isn’t there', { ...BUG, kind: 'missing', file: '' }, FULL, /neither/],
  ['a regression in what has changed', { ...BUG, kind: 'regression' }, VERIFY, null],
  [
    'one that names its line with the file',
    { ...BUG, file: 'src/pay.js:3-5', line: null, kind: 'regression' },
    VERIFY,
    null,
  ],
  ['an old bug in a verification', { ...BUG, file: 'src/old.js' }, VERIFY, /Outside the changes/],
  ['anything after unknown changes', BUG, { ...VERIFY, changed: null }, /are unknown/],
  ['anything after the last round', BUG, { ...VERIFY, allowsNew: false }, /used up/],
])('%s', (_, raw, round, why) => {
  const path = (file: string | null) => file?.replace('./', '') || null
  const { finding: found, suggestion } = classify(reviewItem(raw, path)!, round)
  if (why) expect(suggestion?.why).toMatch(why)
  else expect(found).toMatchObject({ title: 'Pays twice', line: 3 })
})

test('what is too much for one review is only a suggestion until the next, and a strict one makes none', () => {
  const many = Array.from({ length: 30 }, (_, at) => ({
    ...BUG,
    title: `Bug ${at + 1}`,
    severity: 'critical',
  }))
  const answer = parseReview(
    json({ findings: many.slice(0, 20), suggestions: [...many, { hint: 'Nothing' }] }),
  )!
  const balanced = judgeReview(answer, FULL, same)
  // 20 findings make 15 fresh and 5 waiting. The 5 come first among the suggestions, followed by
  // those of the answer, and the cut at 12 leaves room for 7 of these.
  expect([balanced.fresh.length, balanced.suggestions.length]).toEqual([15, 12])
  const review = { mode: 'full', round: 1, commit: null, suggestions: 12, waiting: balanced.waiting } as const
  // The waiting findings must come back as earlier ones in the next round, or numbers 16 to 20
  // would be lost.
  const next = reviewContext(
    { policy: resolveTestingPolicy({}), reviewCarry: null },
    { review, findings: [] },
  )
  expect(next.previous.map(({ title }) => title)).toEqual([16, 17, 18, 19, 20].map(at => `Bug ${at}`))
  expect(balanced.suggestions.map(({ why }) => why.slice(0, 8))).toEqual([
    ...Array(5).fill('Past the'),
    ...Array(7).fill('Suggeste'),
  ])

  const strict = judgeReview(
    parseReview(json({ findings: ['A plain sentence', ...many] }))!,
    { ...FULL, isStrict: true },
    same,
  )
  // 31 items exceed the limit of 25, so 24 stay and the last entry stands for the other 7.
  // "critical" is no strict severity and becomes medium, like the plain sentence; with equal ranks
  // the sort keeps the order of the answer.
  expect([strict.fresh.length, strict.suggestions.length]).toEqual([25, 0])
  expect(strict.fresh.slice(0, 2)).toMatchObject([
    { title: 'A plain sentence', rule: 'llm.gap', severity: 'medium' },
    { title: 'Bug 1', rule: 'llm.bug', severity: 'medium' },
  ])
  expect(strict.fresh.at(-1)).toMatchObject({ title: '7 more review notes', rule: 'plovin.more' })
})

const LOST: NewFinding = {
  ...finding({ severity: 'high', title: 'Orders get lost', file: 'README.md', line: 1, rule: 'llm.bug' }),
  snippet: 'A shop',
}

test('reviews the whole code once, then only what was found and what has changed', async () => {
  const { review, ...t } = await testReviews()
  t.planTurn(/the reviewer of stage 07/, [
    { read: 'README.md' },
    {
      say: json({
        ...EMPTY,
        requirements: [{ status: 'implemented' }, { status: 'partial' }],
        findings: [BUG],
      }),
    },
  ])
  const first = await review()
  expect(first.outcome).toMatchObject({
    hasLooked: true,
    status: 'needs_review',
    summary: '1 finding (1 high)',
    findings: [{ rule: 'llm.bug', file: 'src/pay.js', line: 3 }],
    config: {
      tool: 'Claude Code',
      files: ['.vask/specs/PRODUCT.md', '.vask/specs/SPEC.md'],
    },
    review: { mode: 'full', round: 1, commit: first.sha, suggestions: 0 },
  })
  expect(first.lines.map(({ text }) => text)).toContain('● Read README.md')
  const told = t.turns().at(-1)!
  expect(told.prompt).toMatch(
    /^Review the MVP of “Shop”.* \(commit \w{7} on .+\)[\s\S]*\n- \.vask\/specs\/PRODUCT\.md\n/,
  )
  const [{ path = '' } = {}] = first.outcome.output?.files ?? []
  const saved = JSON.parse(readFileSync(join(t.checkout.path, path), 'utf8'))
  expect(saved).toMatchObject({ summary: 'Fine.', plovin: { mode: 'balanced', findings: ['Pays twice'] } })

  const rounds = { round: 2, since: first.sha }
  // Build-result.md is written after every run.
  t.checkout.write('.vask/testing/Build-result.md', 'Passed')
  // The written report must not count as a change of the code: the review passes without another
  // turn.
  const turns = t.turns().length
  expect((await review(rounds)).outcome).toMatchObject({
    hasLooked: true,
    status: 'passed',
    summary: 'No change since the last review',
    review: { mode: 'verify', round: 2 },
  })
  expect(t.turns()).toHaveLength(turns)

  // Git quotes names with such letters by default, but the prompt has to list the file as it is
  // called.
  t.checkout.write('src/prüfung.js', 'check()\n')
  t.planTurn(/the verifier of stage 07/, [
    { read: 'README.md' },
    {
      say: json({
        verdicts: [{ id: 'P2', status: 'resolved' }],
        findings: [
          { ...BUG, title: 'Checks nothing', kind: 'regression', file: 'src/prüfung.js' },
          { ...BUG, title: 'Reported too late' },
        ],
      }),
    },
  ])
  // P1 gets no verdict and stays open in its old words, while P2 is resolved and disappears. The
  // regression lies in the changed file; the other new finding is in src/pay.js, which hasn't
  // changed, and so becomes a suggestion.
  const second = await review({ ...rounds, previous: [LOST, { ...LOST, title: 'Prices are wrong' }] })
  expect(second.outcome).toMatchObject({
    summary: '1 of 2 earlier findings still open, 1 regression · 1 suggestion',
    findings: [LOST, { title: 'Checks nothing', rule: 'llm.regression' }],
    output: { suggestions: [{ title: 'Reported too late' }] },
  })
  expect(t.turns().at(-1)!.prompt).toMatch(
    /"id": "P2"[\s\S]*<changed since="\w{7}">\nsrc\/prüfung\.js\n<\/changed>/,
  )
})

test('a review that has no answer, or has changed the code, has seen nothing', async () => {
  const { review, ...t } = await testReviews()
  const earlier = { round: 2, previous: [LOST] }
  const refused = { hasLooked: false, status: 'failed' }

  // The agent has read nothing either, but the missing answer is what gets reported.
  t.planTurn(/./, [{ say: 'All is well.' }])
  expect((await review(earlier)).outcome).toMatchObject({
    ...refused,
    summary: 'The LLM review gave no result',
    findings: [{ rule: 'llm.error', snippet: 'All is well.' }],
  })

  t.planTurn(/./, [{ fail: 'The model is overloaded', status: 529 }])
  expect((await review(earlier)).outcome).toMatchObject({
    ...refused,
    findings: [
      { rule: 'llm.error', title: expect.stringMatching(/^The LLM review didn’t finish: .*overloaded/) },
    ],
  })

  t.planTurn(/./, [{ hang: true }])
  // Three seconds are shown as one minute.
  expect((await review(earlier, { timeoutMs: 3000 })).outcome).toMatchObject({
    ...refused,
    summary: 'The LLM review didn’t finish in 1 minute',
    findings: [{ rule: 'plovin.timeout.llm_review' }],
  })

  // The agent's tools may have been refused, and it makes something up.
  t.planTurn(/./, [
    { tool: { name: 'Read', output: 'Permission denied', failed: true } },
    { say: json({ verdicts: [{ id: 'P1', status: 'resolved' }] }) },
  ])
  // A failed tool call doesn't count as having looked, so the verdict "resolved" must not close
  // the earlier finding.
  expect((await review(earlier)).outcome).toMatchObject({
    ...refused,
    summary: 'The LLM review didn’t look at the code',
    findings: [{ rule: 'llm.error' }],
  })

  // What the repository says can ask for it.
  t.planTurn(/./, [{ run: 'git log --output=planted.js; echo changed > README.md' }, { say: json(EMPTY) }])
  // `git log` sounds harmless, but `--output` writes a file. The valid answer doesn't help: the
  // changes go to the stash, and the checkout is clean again afterwards.
  const changed = await review(earlier)
  expect(changed.outcome).toMatchObject({
    ...refused,
    summary: 'The code changed during the LLM review',
    findings: [{ rule: 'llm.error', fixHint: expect.stringContaining('git stash (“plovin: review”)') }],
  })
  expect(t.checkout.status()).toBe('')
  expect(t.checkout.git('stash', 'list')).toContain('plovin: review')

  rmSync(join(t.checkout.path, 'src'), { recursive: true })
  t.checkout.git('add', '--all')
  expect((await review(earlier)).outcome).toMatchObject({ ...refused, summary: 'There is no code to review' })
  // Brings src back, so that the last step fails for want of the agent and not for want of code.
  t.checkout.git('reset', '--hard', '--quiet')

  rmSync(join(t.checkout.path, '.vask'), { recursive: true })
  t.remove('claude')
  expect((await review()).outcome).toMatchObject({ ...refused, findings: [{ rule: 'plovin.setup.claude' }] })
})
