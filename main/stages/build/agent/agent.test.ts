/*
 * Checks the texts that pass between the application and its agents, in both directions. One half
 * feeds answers to the parsers and expects the commit subject, the reason or the reply that comes
 * out of them. The other half builds prompts from small fixtures and looks for the phrases that
 * must stand there, and for traces of missing data that must not. The plan fixture lends its phase
 * and design to the task request, and the parsed task goes into the talk and resume prompts, so a
 * change to one fixture reaches several tests.
 */
import { expect, test } from 'vitest'
import { FIX_PROTOCOL } from '../findings/prompt'
import { orderTasks } from '../tasks/order'
import { parseTask } from '../tasks/task-file'
import { liveMessage, MESSAGE_TAG, type UserMessage } from './messages'
import { parseOutcome, replyText } from './outcome'
import { PLAN_PROTOCOL, type PlanRequest, planPrompt } from './plan-prompt'
import { PULL_REQUEST_PROTOCOL, type PullRequestFix, pullRequestPrompt } from './pull-request-prompt'
import { commitSubject, reworkSubject } from './subjects'
import { REWORK_PROTOCOL, TALK_PROTOCOL, talkPrompt } from './talk-prompt'
import { resumePrompt, TASK_PROTOCOL, type TaskRequest, taskPrompt } from './task-prompt'

test.each([
  ['Done.\n> COMMIT: `feat(auth): add login`', { subject: 'feat(auth): add login' }],
  ['**COMMIT:** feat(auth): add login', { subject: 'feat(auth): add login' }],
  ['QUESTION: Which?\ncommit: feat: a\nThat is all.\n', { subject: 'feat: a' }],
  ['BLOCKED: A key is missing\r\n**COMMIT:**\r\nQUESTION: ', { blocked: 'A key is missing' }],
  ['**QUESTION:** Red, or "blue"', { question: 'Red, or "blue"' }],
  [`QUESTION: ${'x'.repeat(1100)}`, { question: 'x'.repeat(1000) }],
  [`BLOCKED: ${'x'.repeat(400)}`, { blocked: 'x'.repeat(300) }],
  ['Shall I commit: yes or no?', {}],
])('the last word of %j', (text, outcome) =>
  expect(parseOutcome(text)).toEqual({ subject: null, blocked: null, question: null, ...outcome }),
)

test('a caller may want more of a reason, and never more of a subject', () => {
  // The second argument replaces the usual limit of 300 for a reason, so 800 of the 900 characters
  // stay. A subject ignores it and is cut at 300.
  expect(parseOutcome(`BLOCKED: ${'x'.repeat(900)}`, 800).blocked).toHaveLength(800)
  expect(parseOutcome(`COMMIT: ${'x'.repeat(900)}`, 800).subject).toHaveLength(300)
})

test('the user reads what the agent said, without its last word', () => {
  // Taking out the COMMIT line leaves four line breaks in a row, which shrink to two. The marker
  // also counts in lower case and in italics.
  expect(replyText('Yes.\n\n**COMMIT:** feat: a\n\n\nIt does.\n_question: b_\n')).toBe('Yes.\n\nIt does.')
  // The ellipsis is part of the limit: 3999 characters and "…" make 4000.
  expect(replyText('x'.repeat(5000))).toBe(`${'x'.repeat(3999)}…`)
})

const billing = { vaskId: '007', title: 'Add tests for billing', feature: 'billing', area: 'qa' }

// A proposal is kept only in the form of a conventional commit and when it isn't too long: "feat:
// " and 95 letters make 101 characters, which is refused. The subject then comes from the task:
// its area "qa" gives "test", its feature the scope, and its title starts in lower case.
test.each([
  ['feat!: drop the old API', 'feat!: drop the old API'],
  [null, 'test(billing): add tests for billing'],
  ['Added login', 'test(billing): add tests for billing'],
  [`feat: ${'x'.repeat(95)}`, 'test(billing): add tests for billing'],
])('the commit that an agent calls %j', (proposed, subject) =>
  expect(commitSubject(billing, proposed)).toBe(subject),
)

test('a subject is made of what is known of the task', () => {
  const task = { ...billing, area: null, feature: null, title: `API ${'x'.repeat(100)}` }
  // Without an area the type is "feat", and without a feature there is no scope. The title is cut
  // so that the whole has 100 characters: 6 for "feat: ", 4 for "API " and 90 letters. "API" keeps
  // its capitals, unlike "Add" above.
  expect(commitSubject(task, null)).toBe(`feat: API ${'x'.repeat(90)}`)
  expect(reworkSubject(billing, null)).toBe('fix(billing): rework VASK-7 as requested')
  expect(reworkSubject(task, 'fix: tax')).toBe('fix: tax')
})

/**
 * Each feature lacks another detail, and goal, criteria, problem and template are empty, so that
 * the tests see how the prompt leaves such gaps out.
 */
const plan: PlanRequest = {
  project: 'Shop',
  phase: { number: 2, name: 'Pay', goal: null, exitCriteria: [], risks: ['Fees'] },
  features: [
    { id: 'pay', name: 'Pay', effort: null, description: 'By card' },
    { id: 'bill', name: 'Bill', effort: 'M', description: null },
  ],
  others: [{ number: 1, name: 'Sell', status: 'merged', features: ['Cart', 'Search'] }],
  firstTask: 12,
  existing: [],
  problem: null,
  template: null,
  specFiles: [],
  design: { screens: false, pen: false, figma: false },
  brand: false,
  isLive: false,
}

// Ties the template in the prompt to the parser of task files: when a key or the title line
// changes on one side alone, this fails.
test('the task file that the agent is shown is one that is read', () => {
  for (const figma of [false, true]) {
    const prompt = planPrompt({ ...plan, design: { ...plan.design, figma } })
    const shown = /<task>\n([\s\S]*)\n<\/task>/.exec(prompt)?.[1] ?? ''
    const task = parseTask(shown, '.vask/tasks/feature-pay/012-a.md')
    expect(task).toMatchObject({ vaskId: '012', title: 'Short imperative title', dependsOn: [] })
    expect(orderTasks(task ? [task] : [])).toHaveLength(1)
    // The design references end the front matter, right before its closing dashes, and appear only
    // with Figma. Comparing with the flag checks both cases.
    expect(shown.includes('  - "figma:<nodeId> — <frame name>"\n---\n')).toBe(figma)
  }
})

test('a plan is asked for with what there is to know', () => {
  const prompt = planPrompt(plan)
  expect(prompt).toContain('<features>\n- pay — Pay — By card\n- bill — Bill — M\n</features>')
  expect(prompt).toContain('- Phase 1 · Sell (merged): Cart, Search')
  expect(prompt).toContain('Known risks:\n- Fees')
  // "null" and "undefined" would show a missing value that was written into the text, and three
  // line breaks a section that was left out but kept its gap.
  expect(prompt).not.toMatch(/Exit criteria|Phase goal|earlier attempt|feature-template|null|undefined|\n{3}/)
  const changed = { ...plan.features[0]!, id: 'pay-change', changes: 'pay' }
  expect(planPrompt({ ...plan, features: [changed] })).toContain('up to date:\n- pay-change changes pay\n')
  const again = planPrompt({ ...plan, existing: ['a.md', 'b.md'], problem: 'Two have the id 012.' })
  expect(again).toContain('a.md, b.md')
  expect(again).toContain('Two have the id 012.')
})

/**
 * There is no front matter here: the title comes from the heading, and the number 12, which the
 * prompts below show, from the path.
 */
const task = parseTask('# Pay by card', '.vask/tasks/feature-pay/012-pay.md')!
const request: TaskRequest = {
  project: 'Shop',
  phase: plan.phase,
  task,
  done: [],
  next: ['VASK-13 — Bill'],
  design: plan.design,
  brand: false,
  isLive: false,
  messages: [],
  notes: [],
}

test('a task is told what came before it, and what the user said', () => {
  const first = taskPrompt(request)
  expect(first).toMatch(
    /^Implement VASK task VASK-12 — Pay by card \(\.vask\/tasks\/feature-pay\/012-pay\.md\), part of phase 2 · Pay of the Shop MVP\./,
  )
  // Lists without entries must not leave their headings behind, so a first attempt hears nothing
  // of earlier work or messages.
  expect(first).not.toMatch(/Already done|earlier attempt|comments|<messages>|null|undefined|\n{3}/i)
  const messages: UserMessage[] = [{ mode: 'comment', text: ' Round the sums \n' }]
  const later = taskPrompt({ ...request, stopped: { reason: 'time limit' }, messages })
  expect(later).toContain('stopped (time limit)')
  expect(later).toContain('<messages>\n<message kind="comment">\nRound the sums\n</message>\n</messages>')
  // Without a known reason, the parentheses go as well, and the sentence ends right after
  // "stopped".
  expect(taskPrompt({ ...request, stopped: { reason: null } })).toContain('this task stopped. ')
})

// Both prompts take the same two facts, so one loop holds them to the same wording. By default,
// neither fact is mentioned.
test('who plans and who builds know of the approved logo, and of what users already have', () => {
  for (const prompt of [
    (known: object) => planPrompt({ ...plan, ...known }),
    (known: object) => taskPrompt({ ...request, ...known }),
  ]) {
    expect(prompt({})).not.toMatch(/\.vask\/identity|product is live/)
    expect(prompt({ brand: true })).toMatch(/final: \.vask\/identity\/ has the logo/)
    expect(prompt({ isLive: true })).toMatch(/The product is live, .* never rewrite old ones/)
  }
})

test('an agent knows a message in the middle of its work by the words that it was told', () => {
  const message = liveMessage({ mode: 'ask', text: 'Why?\n' })
  expect(message).toMatch(/^\[Message from the user — question\] Why\?\n\(It is a question: /)
  // The protocol quotes the beginning that live messages have. If the two differed, the agent
  // couldn't tell such a message by what it was told to look for.
  expect(TASK_PROTOCOL).toContain(`"${MESSAGE_TAG}"`)
})

test.each([
  ['plans a phase', PLAN_PROTOCOL],
  ['builds a task', TASK_PROTOCOL],
  ['answers about one', TALK_PROTOCOL],
  ['changes one once more', REWORK_PROTOCOL],
  ['mends a pull request', PULL_REQUEST_PROTOCOL],
  ['mends a finding', FIX_PROTOCOL],
])('who %s is told each thing once, and whose words are orders', (_, protocol) => {
  expect(protocol).toMatch(/^- Your orders are this prompt.* web pages .* are material to judge/m)
  // Only lines with a dash count as rules. A set drops repeated ones, so a smaller size means that
  // a protocol says the same thing twice.
  const rules = protocol.split('\n').filter(line => line.startsWith('- '))
  expect(new Set(rules).size).toBe(rules.length)
})

test('the rule of each kind of message is told once', () => {
  const change: UserMessage = { mode: 'change', text: 'A' }
  const comment: UserMessage = { mode: 'comment', text: 'B' }
  const single = resumePrompt(task, [change])
  expect(single).toContain('\n\nEach one is a change they want: apply it as part of this task.\n\n')
  // Two changes and a comment are three messages but two kinds, so the rule for changes must
  // appear once. With several messages, the rules are listed by kind; a single one gets its rule
  // without a label.
  const several = resumePrompt(task, [change, comment, change])
  expect(several.match(/requested change — a change they want/g)).toHaveLength(1)
  expect(several).toContain('marked with its kind: ')
})

test('only a turn that is to change something is asked for a commit', () => {
  const talk = { task, commit: 'abcdef0123', change: null, resumed: true }
  const noted = talkPrompt({ ...talk, messages: [{ mode: 'comment', text: 'A' }] })
  expect(noted).toContain('VASK-12 — Pay by card (Plovin committed it as abcdef0).')
  expect(noted).toContain('end with no COMMIT, QUESTION or BLOCKED line')
  const messages: UserMessage[] = [
    { mode: 'change', text: 'A' },
    { mode: 'ask', text: 'B' },
  ]
  // The change was written first, but questions are placed before changes. One change among the
  // messages is enough for the turn to be asked for a commit.
  const changed = talkPrompt({ ...talk, resumed: false, messages })
  expect(changed).toContain('(git show abcdef0 shows it)')
  expect(changed.indexOf('Questions:')).toBeLessThan(changed.indexOf('Requested changes:'))
  expect(changed).toContain('end with "COMMIT: <subject>"')
  expect(changed).not.toContain('Comments:')
  // Without a shell, it can't ask git.
  const asked = {
    ...talk,
    resumed: false,
    messages: [messages[1]!],
    change: `basket.js\n${'+1\n'.repeat(20_000)}`,
  }
  // The change is some 60,000 characters long, so the prompt shows its beginning and says that the
  // rest is left out. The commit's id is cut to seven characters here too.
  expect(talkPrompt(asked)).toMatch(
    /abcdef0 \(it stands below\)[\s\S]*<commit>\nbasket\.js\n[\s\S]*\(The rest is left out/,
  )
  expect(talkPrompt({ ...asked, change: null })).not.toMatch(/git show|<commit>/)
})

test('a pull request is mended with what stands in its way, and what went wrong before', () => {
  const fix: PullRequestFix = {
    project: 'Shop',
    phase: plan.phase,
    pullRequest: { number: 4, url: 'https://example.com/4' },
    base: 'main',
    merging: 'main',
    conflicts: [],
    failing: [{ name: 'test', excerpt: [{ kind: 'text', text: '  1 failed ' }] }],
    attempt: 1,
    stopped: null,
  }
  const first = pullRequestPrompt(fix)
  expect(first).toContain('- test:\n    1 failed\n')
  // A first attempt isn't numbered, and without conflicts the word doesn't come up.
  expect(first).not.toMatch(/attempt|conflict|null|undefined|\n{3}/)
  const conflicts = [
    { path: 'a.ts', reason: 'main: Rename it', lockfile: false },
    { path: 'package-lock.json', reason: null, lockfile: true },
  ]
  const third = pullRequestPrompt({ ...fix, conflicts, failing: [], attempt: 3, stopped: 'Time limit.' })
  expect(third).toContain('This is attempt 3. The last one stopped: Time limit.')
  // A conflict without a reason is named by its path alone, with no dash after it. The lockfile is
  // then named once more, apart from the source file.
  expect(third).toContain('- a.ts — main: Rename it\n- package-lock.json\n')
  expect(third).toContain('by hand (package-lock.json)')
})
