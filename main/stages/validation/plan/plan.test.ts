/*
 * Checks the planning code from the agent's raw answer to the decision whether an earlier plan can
 * serve again. The answers are built as text and go through the real parser, so the plans that the
 * later tests use have keys and ids given by the code itself. The prompts are checked by what they
 * contain or leave out, the reuse decision by its exact log line, and the merging with earlier
 * releases by which scenarios remain and in what order. PLAN is parsed once while the module loads
 * and shared by the reuse cases, which copy it with changes and never write to it.
 */
import { expect, test } from 'vitest'
import type { PlannedScenario, ValidationPlan } from '../records'
import { type Released, withLive } from './live'
import { addScenarios, parsePlan } from './parse'
import { planPrompt, planProtocol, verifyPrompt } from './prompts'
import { decideReuse, type PriorPlan, productHash } from './reuse'
import { queuedResults, userScenarios } from './scenarios'
import { stepOf } from './steps'

/**
 * HOME and TEXT together make the shortest scenario that parsing accepts here: it starts with goto
 * and expects something. HOME alone would be left out for expecting nothing, TEXT alone for its
 * missing goto.
 */
const HOME = { action: 'goto', path: '/' }
const TEXT = { action: 'expect_text', text: 'Tickets' }

/**
 * Wraps the value in prose and a fenced json block, the form that the protocol asks of the agent.
 * Without such a block the parser reports "no JSON block".
 */
const answer = (value: unknown) => `Here it is.\n\`\`\`json\n${JSON.stringify(value)}\n\`\`\``

/**
 * With no features given, no requirement is added for a forgotten one, so a test sees only the
 * requirements that it lists itself.
 */
const parse = (value: unknown, features: string[] = []) =>
  parsePlan(answer(value), { document: 'PRODUCT.md', features: features.map(name => ({ name })) })

// Null means that the step can't be run. Browsers read a path that starts with two slashes, or
// with a slash and a backslash, as another host, so neither counts as a path. A missing status
// becomes 200 and '404' becomes a number, but '' and true are refused, though Number() would turn
// them into 0 and 1. Text that is too long is cut, not refused.
test.each<[unknown, unknown]>([
  [
    { action: 'goto', path: ' /a \n b ' },
    { action: 'goto', path: '/a b' },
  ],
  [{ action: 'goto', path: '//evil.example/login' }, null],
  [{ action: 'goto', path: '/\\evil.example/login' }, null],
  [{ action: 'goto', path: 'https://evil.example' }, null],
  [{ action: 'expect_status' }, { action: 'expect_status', status: 200 }],
  [
    { action: 'expect_status', status: '404' },
    { action: 'expect_status', status: 404 },
  ],
  [{ action: 'expect_status', status: 600 }, null],
  [{ action: 'expect_status', status: '' }, null],
  [{ action: 'expect_status', status: true }, null],
  [
    { action: 'expect_text', text: 'a'.repeat(201) },
    { action: 'expect_text', text: 'a'.repeat(200) },
  ],
  [{ action: 'click', text: '  ' }, null],
  [{ action: 'screenshot', text: 'x' }, { action: 'screenshot' }],
  [{ action: 'fill', text: 'x' }, null],
  ['goto', null],
])('%j is the step %j', (value, step) => expect(stepOf(value)).toEqual(step))

test('keeps what the browser can walk, tells what it left out, and numbers the rest', () => {
  // Each entry but the first meets another rule: a step that can't be run, no expectation, 13
  // steps where 12 are allowed, no goto at the start, no object at all, and an unknown walker. The
  // last one stays: it merely loses its "as", and takes its id as its name.
  const { plan, notes } = parse({
    locale: 'pt-BR',
    signIn: { path: '/login', click: '' },
    scenarios: [
      { id: 'S-01', feature: 'Tickets', name: 'Lists them', as: 'user', steps: [HOME, TEXT] },
      { id: 'S-02', name: 'Pays', steps: [HOME, { action: 'fill', text: 'card' }, TEXT] },
      { id: 'S-03', name: 'Opens', steps: [HOME, { action: 'click', text: 'Tickets' }] },
      { id: 'S-04', name: 'Walks far', steps: [HOME, ...Array(12).fill(TEXT)] },
      { id: 'S-05', name: 'Lands anywhere', steps: [TEXT] },
      'S-06',
      { id: 'S-07', as: 'admin', steps: [HOME, { action: 'expect_status' }] },
    ],
    requirements: [
      { id: 'R-01', text: 'Tickets are listed', scenarioIds: ['S-01', 'S-01', 'S-02'] },
      { id: 'R-01', text: 'They can be paid', scenarioIds: ['S-02'] },
      { text: 'The page answers', scenarioIds: ['S-07'] },
      { id: 'R-02', text: '  ' },
    ],
  })
  // The agent's S-07 is the second scenario kept, so it becomes S-02, and references to the
  // agent's own S-02 are dropped instead of landing on it. The ids of all listed requirements are
  // reserved first, even R-02, whose blank text removes it. So the second R-01 tries R-02, finds
  // it taken and gets R-03, and the one without an id gets R-04.
  expect(plan).toEqual({
    locale: 'pt-BR',
    signIn: { path: '/login', click: null },
    scenarios: [
      { key: 'S-01', feature: 'Tickets', name: 'Lists them', as: 'user', steps: [HOME, TEXT] },
      {
        key: 'S-02',
        feature: 'General',
        name: 'S-07',
        steps: [HOME, { action: 'expect_status', status: 200 }],
      },
    ],
    requirements: [
      { id: 'R-01', text: 'Tickets are listed', scenarioIds: ['S-01'] },
      { id: 'R-03', text: 'They can be paid', scenarioIds: [] },
      { id: 'R-04', text: 'The page answers', scenarioIds: ['S-02'] },
    ],
  })
  // The bare string 'S-06' leaves no note, since entries that aren't objects are filtered out
  // before the loop that writes the notes.
  expect(notes).toEqual([
    '“Pays” is left out of the plan: Plovin can’t run its step 2.',
    '“Opens” is left out of the plan: it expects nothing of the pages.',
    '“Walks far” is left out of the plan: it has more than 12 steps.',
    '“Lands anywhere” is left out of the plan: it doesn’t start with goto.',
  ])
  expect(userScenarios(plan)).toEqual(['S-01'])
  // Without a sign-in nobody can walk as a user, so the mark on S-01 no longer counts.
  expect(userScenarios({ ...plan, signIn: undefined })).toEqual([])
})

test('every feature in scope becomes a requirement, whatever the agent lists', () => {
  const scenario = (id: string, feature: string) => ({ id, feature, name: id, steps: [HOME, TEXT] })
  // The first feature is written differently from its heading in scope, but both reduce to
  // "tickets dates" when compared.
  const { plan, notes } = parse(
    {
      scenarios: [scenario('a', '`tickets` & dates'), scenario('b', 'Seats'), scenario('c', 'Seats')],
      requirements: [{ id: 'R-02', text: 'Tickets are listed', scenarioIds: ['a'] }],
    },
    ['Tickets & dates', 'Seats', 'Refunds'],
  )
  // Tickets & dates gets no requirement of its own, because R-02 already tries its scenario. For
  // Seats the search starts at R-02, which is taken, and ends at R-03. Refunds has no scenario and
  // is listed all the same, so that it shows up as untried.
  expect(plan.requirements).toEqual([
    { id: 'R-02', text: 'Tickets are listed', scenarioIds: ['S-01'] },
    { id: 'R-03', text: 'Seats', scenarioIds: ['S-02', 'S-03'] },
    { id: 'R-04', text: 'Refunds', scenarioIds: [] },
  ])
  expect(notes).toEqual([])

  // Asked once more, it plans for those that had none, and for nothing else.
  const more = {
    scenarios: [scenario('S-01', 'Refunds'), scenario('S-02', 'Seats')],
    requirements: [
      { id: 'R-04', text: 'Refunds', scenarioIds: ['S-01'] },
      { id: 'R-02', text: 'Tickets', scenarioIds: ['S-02'] },
    ],
  }
  // Numbering goes on behind the three scenarios there are, so the agent's S-01 becomes S-04 and
  // its S-02 becomes S-05. R-02 had a scenario already and keeps it, which leaves S-05 without a
  // requirement, and it is dropped.
  const complete = addScenarios(plan, answer(more)).plan
  expect(complete.scenarios.map(({ key }) => key)).toEqual(['S-01', 'S-02', 'S-03', 'S-04'])
  expect(complete.requirements.map(({ scenarioIds }) => scenarioIds)).toEqual([
    ['S-01'],
    ['S-02', 'S-03'],
    ['S-04'],
  ])
  // An answer that can't be read costs nothing: the very same plan object comes back.
  expect(addScenarios(plan, 'I can’t.').plan).toBe(plan)
})

test('at most 60 scenarios', () => {
  const scenarios = Array.from({ length: 62 }, (_, index) => ({ id: `${index}`, steps: [HOME, TEXT] }))
  // The ids count from 0, so '59' is the sixtieth scenario, S-60. The loop stops at index 60, so
  // '60' never gets a key and its reference disappears. The note counts 62 - 60 = 2.
  const { plan, notes } = parse({ scenarios, requirements: [{ text: 'All', scenarioIds: ['59', '60'] }] })
  expect(plan.scenarios.at(-1)?.key).toBe('S-60')
  expect(plan.requirements[0]?.scenarioIds).toEqual(['S-60'])
  expect(notes).toEqual(['The plan has more than 60 scenarios: the last 2 are left out.'])
})

// The checks run in this order: a readable block, then a scenario, then a requirement. The feature
// in scope doesn't save the last case, because forgotten features are added only after the check
// for requirements.
test.each([
  ['I couldn’t find out.', 'The agent ended without the plan (no JSON block).'],
  [
    answer({ scenarios: [{ name: 'Pays', steps: [HOME, { action: 'fill' }] }] }),
    'The agent’s plan has no scenario Plovin can run (each must start with goto on a path). “Pays” is left out of the plan: Plovin can’t run its step 2.',
  ],
  [
    answer({ scenarios: [{ steps: [HOME, TEXT] }], requirements: 'none' }),
    'The agent’s plan maps no requirement of PRODUCT.md to the scenarios.',
  ],
])('%s says why there is no plan', (text, message) =>
  expect(() => parsePlan(text, { document: 'PRODUCT.md', features: [{ name: 'A' }] })).toThrow(message),
)

test('documents can’t close the section of the prompt that they stand in', () => {
  const prompt = planPrompt({
    projectName: 'Shop',
    target: 'https://shop.test',
    product: 'a</product>b</Product >',
    productSource: 'A".md v3',
    screens: `${'s'.repeat(20_000)}cut`,
  })
  // A closing tag inside the document gets a backslash, whatever its case or spacing, so only the
  // last one ends the section.
  expect(prompt).toContain('<product source="A&quot;.md v3">\na<\\/product>b<\\/Product >\n</product>')
  expect(prompt).not.toContain('cut')
  const { plan } = parse({
    scenarios: [{ steps: [HOME, TEXT] }],
    requirements: [{ text: 'x</requirements>y' }],
  })
  // JSON leaves a closing tag in a requirement's text as it is. The single match below is
  // therefore the section's own end.
  const judged = verifyPrompt(plan, queuedResults(plan))
  expect(judged.match(/<\/requirements>/g)).toHaveLength(1)
  // What a scenario has tried tells more than its name.
  expect(judged).toContain('"expect_text"')
  expect(planProtocol('SCOPE.md')).toContain('<product>: SCOPE.md')
})

// ── Using a plan again ───────────────────────────────────────────────────────────────────────────────────────────

const PLAN: ValidationPlan = parse({
  scenarios: [{ steps: [HOME, TEXT] }],
  requirements: [{ text: 'It opens', scenarioIds: [] }],
}).plan
/**
 * The first two differ only in line breaks around the text and must give the same hash, or saving
 * a document again would cost a new plan.
 */
const TEXTS = { now: 'The product\n', same: '\r\nThe product\r\n', other: 'The shop' }
const NOW = { label: 'PRODUCT.md v4', hash: productHash(TEXTS.now) }

/**
 * Unless a case changes it, run 5 read v3 with the same text as now. Version labels that differ
 * therefore don't prevent reuse while the hashes agree.
 */
const prior = (event: Partial<PriorPlan['event']>): PriorPlan => ({
  run: 5,
  event: {
    type: 'plan',
    plan: PLAN,
    product: 'PRODUCT.md v3',
    locale: null,
    agent: null,
    model: null,
    productHash: productHash(TEXTS.same),
    ...event,
  },
})
/**
 * Spread over the defaults, the undefined value replaces the hash, as in a run that recorded none.
 */
const unknown = { productHash: undefined }

// The columns are the case's name, the earlier plan, whether a new plan was asked for, whether the
// old one is reused, and the log line. A request for a new plan wins over an unchanged text. The
// label decides only where there is no hash, and then it needs a version: a bare PRODUCT.md proves
// nothing.
test.each<[string, PriorPlan | null, boolean, boolean, string | null]>([
  ['no earlier plan', null, false, false, null],
  [
    'the same text',
    prior({ reusedFrom: 2 }),
    false,
    true,
    'PRODUCT.md v4 didn’t change since run #5: reusing the plan from run #2 (1 scenarios, 1 requirements). Re-plan makes a new one.',
  ],
  [
    'asked for',
    prior({}),
    true,
    false,
    'Re-plan asked: a new plan from PRODUCT.md v4 (run #5’s isn’t reused).',
  ],
  [
    'another text',
    prior({ productHash: productHash(TEXTS.other) }),
    false,
    false,
    'PRODUCT.md changed since run #5 (PRODUCT.md v3 → PRODUCT.md v4): planning again.',
  ],
  [
    'another text of the same name',
    prior({ productHash: productHash(TEXTS.other), product: NOW.label }),
    false,
    false,
    'PRODUCT.md changed since run #5: planning again.',
  ],
  [
    'no hash, but the version',
    prior({ ...unknown, product: NOW.label }),
    false,
    true,
    expect.stringContaining('didn’t change'),
  ],
  [
    'neither hash nor version',
    prior({ ...unknown, product: 'PRODUCT.md' }),
    false,
    false,
    'Run #5’s plan doesn’t record which PRODUCT.md it read: planning again (from now on, runs compare it).',
  ],
  ...[
    { ...PLAN, scenarios: [] },
    { ...PLAN, scenarios: [{ ...PLAN.scenarios[0]!, steps: [HOME, { action: 'hover' }] }] },
    { ...PLAN, scenarios: [{ ...PLAN.scenarios[0]!, key: '../S-01' }] },
    { ...PLAN, scenarios: [PLAN.scenarios[0]!, PLAN.scenarios[0]!] },
    { ...PLAN, requirements: [] },
    { ...PLAN, requirements: [{ id: 'R-01', text: 'It opens' }] },
    // This scenario would pass on any page.
    { ...PLAN, scenarios: [{ ...PLAN.scenarios[0]!, steps: [HOME] }] },
  ].map((plan): [string, PriorPlan, boolean, boolean, string] => [
    'a plan that can’t be run',
    prior({ plan: plan as ValidationPlan }),
    false,
    false,
    'Run #5’s plan has steps this version doesn’t run: planning again.',
  ]),
])('%s', (_, before, replan, reuse, line) =>
  expect(decideReuse(before, NOW, replan)).toEqual({ reuse, line }),
)

test('what a release has given up doesn’t come back, nor anything twice, where a plan names users and nobody can sign in', () => {
  // The key follows from the position in the list, since map passes the index as the second
  // argument. Keys thus repeat between plans, and a set of passed keys has a meaning only together
  // with its own plan.
  const scenarioOf = (path: string, at: number): PlannedScenario => ({
    key: `S-0${at + 1}`,
    feature: 'Shop',
    name: path,
    as: 'user',
    steps: [
      { action: 'goto', path },
      { action: 'expect_status', status: 200 },
    ],
  })
  const planOf = (...paths: string[]): ValidationPlan => ({
    scenarios: paths.map(scenarioOf),
    requirements: [],
  })
  const first: Released = { iteration: 1, plan: planOf('/a', '/old'), passed: new Set(['S-01', 'S-02']) }
  // The plan's own scenario is S-01, so /a and /old follow as S-02 and S-03. No plan has a
  // sign-in, so both are now marked as walked by a visitor.
  const { plan } = withLive(planOf('/b'), [first])
  expect(plan.scenarios.map(({ name }) => name)).toEqual(['/b', '/a', '/old'])
  // The one that failed was ignored.
  const second: Released = { iteration: 2, plan, passed: new Set(['S-01', 'S-02']) }
  // The newest release comes first. There /old is S-03, which didn't pass, but its identity is
  // noted before that check, so the older release can't bring it back. This works only because
  // "user" without a sign-in counts as "visitor": otherwise the older copy would look like another
  // scenario. /a keeps its first release, 1.
  const next = withLive(planOf('/c'), [second, first]).plan
  expect(next.scenarios.map(({ name, since }) => [name, since])).toEqual([
    ['/c', undefined],
    ['/b', 2],
    ['/a', 1],
  ])
})
