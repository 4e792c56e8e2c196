/*
 * Follows one finding through a full pass of checks whose suite holds nothing but the LLM review.
 * The first run reports a bug, a queued fix mends it and the second round verifies it, and a new
 * run then finds nothing to review. Agent turns are scripted in advance, so each `planTurn` has to
 * come before the run that uses it.
 */
import { expect, test, vi } from 'vitest'
import { testShop } from '../../run/for-tests'
import { queueFix } from '../../run/queue'
import { llmReview } from './check'

// The rest of the suite module stays real. Vitest hoists this call above the imports, so the pass
// gets the replaced `suiteFor`.
vi.mock(import('../../suite'), async actual => ({ ...(await actual()), suiteFor: () => [llmReview] }))

test('what a review has found is mended, verified in the next round, and known to the next run', async () => {
  const t = await testShop()
  const bug = { title: 'Everything costs 1', severity: 'high', kind: 'bug', file: 'pay.js', line: 1 }
  // The edit of README.md comes from outside the agent while its turn runs. It must not count as
  // the reviewer's change, which would make the review fail.
  t.planTurn(/the reviewer of stage 07/, [
    { read: 'pay.js' },
    { othersRun: 'echo Edited > README.md' },
    { say: `\`\`\`json\n${JSON.stringify({ summary: 'It pays too little.', findings: [bug] })}\n\`\`\`` },
  ])
  const record = await t.run({ kind: 'new-run' })
  expect([record.error, await t.findings('llm_review')]).toEqual([null, ['llm.bug: open']])
  // The user has gone on meanwhile: that stays where it is, belongs to the product, and is checked.
  expect([t.checkout.read('README.md'), t.checkout.git('stash', 'list')]).toEqual(['Edited\n', ''])
  const { findings, lines } = await t.row('llm_review')
  expect(lines.map(({ text }) => text)).toContain('Changed meanwhile, and maybe not seen: README.md')
  expect(record.gitError).toBeNull()
  const [found] = findings
  expect(found!.snippet).toBe('export const pay = () => 1')

  t.planTurn(/Everything costs 1/, [
    { write: 'pay.js', content: 'export const pay = price => price\n' },
    { say: 'COMMIT: fix(pay): take the price' },
  ])
  queueFix(record, found!.id)
  await t.run()
  expect([record.error, await t.findings('llm_review')]).toEqual([null, ['llm.bug: fixed']])
  // Both files differ from the commit of the first review: pay.js through the fix, README.md
  // through the edit that is still uncommitted.
  expect(String(t.turns().at(-1)!.prompt)).toMatch(
    /"title": "Everything costs 1"[\s\S]*<changed since="\w{7}">\npay\.js\nREADME\.md\n<\/changed>/,
  )
  expect((await t.row('llm_review')).summary).toBe('The earlier finding verified fixed')
  // What the user hasn't committed is merged by nobody but them.
  expect(record.runs.at(-1)).toMatchObject({ status: 'needs_review' })

  // Without the uncommitted edit nothing differs from what round 2 saw. Round 3 is still counted,
  // but the number of turns stays the same: no agent is asked.
  t.checkout.git('restore', 'README.md')
  const turns = t.turns().length
  await t.run({ kind: 'new-run' })
  expect(await t.row('llm_review')).toMatchObject({
    status: 'passed',
    summary: 'No change since the last review',
    review: { round: 3 },
  })
  expect(t.turns()).toHaveLength(turns)
})
