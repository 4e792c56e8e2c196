/*
 * Follows a feature list through its whole life: the agent's text and the screen's edits are read,
 * the edits are laid over the list, the result is rendered as a document, and that document is
 * read back or the list is put into a prompt. `feature` fills in a complete feature so that a test
 * names just what matters to it. `rows`, `product` and `generation` are built once, each from the
 * one before it, so their order counts. Tests share them and spread them into new objects instead
 * of changing them.
 */
import { describe, expect, test } from 'vitest'
import type { BacklogItem } from '../../../session/records'
import { idOf } from '../../common/text'
import { cleanDecision, parseFeatures } from './fields'
import { type AcceptedDecision, applyDecisions, describeDecisions, reservedIds } from './list'
import { type ProductDocument, renderProduct } from './product-document'
import { parseFeatureTexts, parseProductFeatures } from './product-features'
import { featuresProtocol, type Generation, generatePrompt } from './prompts'
import type { DecidedFeature, Feature } from './records'

/**
 * Can be shared between tests because `parseFeatures` copies the reserved ids into a set of its
 * own before it adds the ids it gives out.
 */
const NONE = new Set<string>()
/**
 * Passes a bare array, which `parseFeatures` takes as the features themselves, without a summary.
 * The result is undefined when the list is refused.
 */
const parsed = (features: unknown, reserved = NONE) =>
  parseFeatures(JSON.stringify(features), reserved)?.features

test('an agent’s list is read however it is written', () => {
  // None of these fields has its final form. "Won’t have" is reduced to the letters "wonthave",
  // which begin with "won". `depends_on` is split at commas and semicolons into four pieces, of
  // which the blank one is dropped. The criteria are already an array, so the comma in "Works,
  // always" splits nothing.
  const raw = {
    name: ' Event\ncheck-in ',
    priority: 'Won’t have',
    phase: '2nd phase',
    effort: 'xxl',
    depends_on: 'Stripe; tickets, ,Mail',
    acceptance: Array(30).fill('Works, always'),
  }
  // The same feature comes twice and its plain id is reserved, so the two get the suffixes 2 and
  // 3. The third has a blank name and is dropped without spoiling the rest.
  const list = parseFeatures(
    `\`\`\`json\n${JSON.stringify({ summary: ' Sells\ntickets ', features: [raw, raw, { name: ' ' }] })}\n\`\`\``,
    new Set(['event-check-in']),
  )
  expect(list?.summary).toBe('Sells tickets')
  expect(list?.features.map(({ id }) => id)).toEqual(['event-check-in-2', 'event-check-in-3'])
  expect(list?.features[0]).toEqual({
    id: 'event-check-in-2',
    name: 'Event check-in',
    description: '',
    priority: 'wont',
    phase: 2,
    effort: 'XL',
    dependsOn: ['Stripe', 'tickets', 'Mail'],
    rationale: null,
    acceptance: Array(30).fill('Works, always'),
  })
  // A list is read leniently: "high" is no priority and becomes "should", and phase 21 is one
  // above the highest allowed and becomes null. An edit with the same priority is refused, as the
  // decisions below show.
  expect(parsed([{ name: 'A', priority: 'high', phase: 21, effort: 'huge' }])).toMatchObject([
    { priority: 'should', phase: null, effort: null },
  ])
  // Equal names are no reason to drop a feature, and 45 is well below the limit of 500.
  expect(parsed(Array(45).fill({ name: 'A' }))).toHaveLength(45)
})

// The second text is a proper array, but its one feature has no name. Nothing is left of it, and
// an empty list counts as none.
test.each(['{"features":{}}', '[{"id":"a"}]', 'Here it is:\n```json\n[]\n```', '', 'null'])(
  '%j is no list',
  text => expect(parseFeatures(text, NONE)).toBe(null),
)

test.each([
  ['Relatório Mensal', 'relatorio-mensal'],
  ['x'.repeat(60), 'x'.repeat(48)],
])('%s gets the id %s', (name, id) => expect(idOf(name)).toBe(id))

// An unreadable effort becomes null, while an unreadable priority refuses the whole edit.
// `__proto__: null` in a literal sets the prototype and adds no key, so that edit changes nothing
// and is refused too. The kind "constructor" is there to show that a name which objects inherit
// isn't taken for a kind.
test.each([
  [
    { kind: 'include', featureId: ' a ', included: false },
    { kind: 'include', featureId: 'a', included: false },
  ],
  [{ kind: 'include', featureId: 'a', included: 'no' }, null],
  [
    { kind: 'edit', featureId: 'a', fields: { effort: 'huge' } },
    { kind: 'edit', featureId: 'a', fields: { effort: null } },
  ],
  [{ kind: 'edit', featureId: 'a', fields: { priority: 'high' } }, null],
  [{ kind: 'edit', featureId: 'a', fields: { __proto__: null } }, null],
  [{ kind: 'add', fields: { name: ' ' } }, null],
  [{ kind: 'remove' }, null],
  [{ kind: 'constructor', featureId: 'a' }, null],
  [null, null],
])('the decision %j is taken as %j', (sent, clean) => expect(cleanDecision(sent)).toEqual(clean))

/**
 * `fields` is spread last, so it can replace any default. Without it, the name is the id in
 * capitals and the priority puts the feature in scope; the expected texts below count on both.
 */
const feature = (id: string, fields: Partial<Feature> = {}): Feature => ({
  id,
  name: id.toUpperCase(),
  description: '',
  priority: 'must',
  phase: 1,
  effort: 'M',
  dependsOn: [],
  rationale: null,
  acceptance: [],
  ...fields,
})

test('the user’s edits hold for a new list as well', () => {
  const { id: _, ...fields } = feature('mine')
  // The order matters: "gone" is added before it is removed, so nothing stays of it. Removing "a"
  // has no effect, since the agent wrote it and only features that the user added can be removed.
  const decisions: AcceptedDecision[] = [
    { kind: 'include', featureId: 'a', included: false },
    { kind: 'edit', featureId: 'b', fields: { name: 'Better' } },
    { kind: 'add', featureId: 'mine', fields },
    { kind: 'remove', featureId: 'a' },
    { kind: 'add', featureId: 'gone', fields },
    { kind: 'remove', featureId: 'gone' },
  ]
  // A feature without flags leaves a space at the end, as in "a A ".
  const short = ({ id, name, included, edited, added }: DecidedFeature) =>
    `${id} ${name} ${[included && 'in', edited && 'edited', added && 'added'].filter(Boolean).join()}`
  const first = applyDecisions([feature('a'), feature('b'), feature('w', { priority: 'wont' })], decisions)
  expect(first.map(short)).toEqual(['a A ', 'b Better in,edited', 'w W ', 'mine MINE in,added'])
  // The new list lacks "b", so its edit is skipped. It has a "mine" of its own, which keeps its
  // place in the map but takes the user's fields and counts as added, not as edited.
  const second = applyDecisions([feature('mine', { name: 'Theirs' }), feature('a')], decisions)
  expect(second.map(short)).toEqual(['mine MINE in,added', 'a A '])
  // Names are looked up in the list after the edits, hence "edit Better" and not "edit B".
  expect(describeDecisions(decisions.slice(0, 3), first)).toEqual(['exclude A', 'edit Better', 'add MINE'])
})

test('a feature that went to the backlog may come back under its id', () => {
  const shipped = ['a', 'b'].map(id => ({ id, name: id, description: null, iteration: 1 }))
  const backlog = [
    { source: { type: 'feature_selection', id: 'a' } },
    { source: { type: 'manual', id: 'b' } },
  ]
  // Both ids are in the backlog, but just "a" came from a feature selection. The manual item
  // doesn't free "b", which stays reserved.
  expect([...reservedIds(shipped, backlog as BacklogItem[])]).toEqual(['b'])
})

/**
 * Without edits, the priority alone decides the scope: "door" and "later" are in, "refunds" is
 * out. The bar in "Door | app" would break a table row if it weren't escaped.
 */
const rows = applyDecisions(
  [
    feature('door', {
      name: 'Door | app',
      description: 'Scans.',
      dependsOn: ['sales', 'Stripe'],
      rationale: 'Queues.',
      acceptance: ['Once only.'],
    }),
    feature('later', { priority: 'should', phase: null, effort: null }),
    feature('refunds', { priority: 'wont', description: 'Pays back.' }),
  ],
  [],
)
const product: ProductDocument = {
  projectName: 'Shop',
  fileName: 'PRODUCT.md',
  specVersion: 3,
  inputs: { prioritization: 'MoSCoW', targetRelease: 'v1', instructions: '' },
  summary: 'Sells tickets.',
  rows,
  generatedBy: 'Claude Code',
  shipped: [],
  iteration: null,
}
/**
 * The highest iteration here is 3, which makes the next one 4. The line break and the missing
 * description test how a shipped feature is put on one line.
 */
const SHIPPED = [
  { id: 'sales', name: 'Ticket sales', description: 'Sells\nthem.', iteration: 1 },
  { id: 'mail', name: 'Mail', description: null, iteration: 3 },
]

test('the features document of a first release', () => {
  // Compares the whole text, blank lines included. The bar is escaped in the table but not in the
  // heading, and "sales" is printed as it stands because no shipped feature has that id here.
  expect(renderProduct(product)).toBe(`# PRODUCT.md — Shop

> Features for **v1**, prioritized with MoSCoW from SPEC.md v3. Generated by Claude Code and curated in Plovin Arbenza.

## Summary

Sells tickets.

## Scope

2 features in scope · Must 1 · Should 1 · 1 in the backlog

| # | Feature | Priority | Phase | Effort | Depends on |
| --- | --- | --- | --- | --- | --- |
| 1 | Door \\| app | Must | 1 | M | sales, Stripe |
| 2 | LATER | Should | — | — | — |

## Features

### Phase 1

#### Door | app

Scans.

- **Priority:** Must — Queues.
- **Effort:** M
- **Depends on:** sales, Stripe
- **Acceptance criteria:**
  - Once only.

### Unphased

#### LATER

- **Priority:** Should
- **Depends on:** —

## Backlog

Out of this release; kept for later.

- **REFUNDS** — Pays back. (Won’t · Phase 1 · M)
`)
})

test('the features document of a later iteration', () => {
  // `iteration` is still null, so the 4 follows from the shipped features. Without a SPEC version,
  // the introduction leaves out where the features come from.
  const text = renderProduct({ ...product, rows: rows.slice(0, 1), shipped: SHIPPED, specVersion: null })
  expect(text).toContain(
    '> Iteration 4: the features it adds for **v1**, prioritized with MoSCoW, on top of the 2 shipped in iterations 1–3. ',
  )
  expect(text).toContain('\n1 feature in scope for iteration 4 · Must 1 · 0 in the backlog\n')
  // "sales" is now the id of a shipped feature and is shown by its name. The other dependency
  // matches no id and stays as written.
  expect(text).toContain('- **Depends on:** Ticket sales, Stripe\n')
  expect(text).toContain(
    '2 features already live (iterations 1–3). Built and in the code: not in this iteration’s scope.\n\n- **Ticket sales** — Sells them. (iteration 1)\n- **Mail** (iteration 3)\n',
  )
  expect(text).toMatch(/## Backlog\n\nNothing in the backlog.\n$/)
})

describe('the features in scope', () => {
  const read = (text: string) =>
    parseProductFeatures(text).map(({ id, description, priority }) => [id, description, priority])

  test('are read back as they were written', () => {
    // Shipped and backlog features aren't read back. The id is made from the name, so "door"
    // returns as "door-app", and the priority returns as the label in the document.
    expect(parseProductFeatures(renderProduct({ ...product, shipped: SHIPPED }))).toEqual([
      { id: 'door-app', name: 'Door | app', description: 'Scans.', priority: 'Must' },
      { id: 'later', name: 'LATER', description: null, priority: 'Should' },
    ])
  })

  // A heading said twice gives one feature, but "Check in" and "Check-in" are two names with the
  // same id, so the second gets a suffix. Nested items aren't features, nor are lists under
  // headings such as "Goals" or "Backlog".
  test.each([
    [
      'names that look alike, one said twice, and criteria without a description',
      '## features \n#### Check in\n#### Check-in\n- **Acceptance criteria:**\n  - Once only.\n#### Check in\nAgain.\n## Backlog\n#### No',
      [
        ['check-in', null, null],
        ['check-in-2', null, null],
      ],
    ],
    [
      'only the table',
      '| # | Feature | Priority |\n| --- | --- | --- |\n| 1 | Door \\| app | Won’t | 2 |\n| 2 | Mail |\n',
      [
        ['door-app', null, 'Won’t'],
        ['mail', null, null],
      ],
    ],
    [
      'a plain list',
      '# Our product\n\nFor harbours.\n\n- Check-in\n  - With a code\n* [x] **Mail** — Tells guests.\n3. Door app: opens doors\n',
      [
        ['check-in', null, null],
        ['mail', 'Tells guests.', null],
        ['door-app', 'opens doors', null],
      ],
    ],
    [
      'lists under headings',
      '# Features\n## Must\n- Check-in\n## Should\n- Mail\n## Backlog\n- Door app\n',
      [
        ['check-in', null, null],
        ['mail', null, null],
      ],
    ],
    ['nothing', '# Notes\n', []],
    ['other lists', '# Shop\n## Goals\n- Sell more\n## Backlog\n- Mail\n', []],
  ])('%s', (_, text, features) => expect(read(text)).toEqual(features))

  test('do the same wherever they stand and however they matter', () => {
    const first =
      '### Phase 1\n\n#### A | b\n\nScans.\n- **Priority:** Must — now\n- **Acceptance criteria:**\n  - Once.\n\n### Phase 2'
    const said = (text: string) => [...parseFeatureTexts(`## Features\n${text}\n## Backlog\n`)]
    // Priority, effort, phase headings, blank lines and indents are left out of the text, so a
    // feature that merely moves or changes its priority still reads the same. A changed criterion
    // makes a difference.
    expect(said(first)).toEqual([['A | b', 'Scans.\n- **Acceptance criteria:**\n- Once.']])
    expect(said('#### A \\| b\nScans.\n- **Effort:** M\n- **Acceptance criteria:**\n  - Once.')).toEqual(
      said(first),
    )
    expect(said('#### A | b\nScans.\n- **Acceptance criteria:**\n  - Twice.')).not.toEqual(said(first))
  })

  test('keep their ids when one without Latin letters goes', () => {
    const ids = (...names: string[]) =>
      parseProductFeatures(`## Features\n${names.map(name => `#### ${name}\n`).join('')}`).map(({ id }) => id)
    // Such a name leaves no letters for an id, so the id is made from the name itself and not from
    // its position. With a counter, removing the first feature would give its id to the second.
    const [search, booking] = ids('検索', '予約')
    expect(search).toMatch(/^feature-[\da-f]{6}$/)
    expect(ids('予約', '検索')).toEqual([booking, search])
    expect(ids('予約')).toEqual([booking])
  })
})

const generation: Generation = {
  spec: ' # Tickets\n',
  specVersion: 3,
  inputs: product.inputs,
  current: null,
  feedback: 'Fewer',
  backlog: [],
  shipped: [],
  built: [],
  iteration: null,
}

test('a first release is generated from the SPEC alone', () => {
  const prompt = generatePrompt(generation)
  expect(prompt).toMatch(
    /^The approved SPEC.md \(version 3\) — the input of this stage:\n<spec>\n# Tickets\n<\/spec>\n\nWrite /,
  )
  expect(prompt).toContain('- 8 to 20 features')
  // `generation` does have feedback, but with no current list and no earlier iteration the prompt
  // leaves it out.
  expect(prompt).not.toMatch(/Feedback from the user|<shipped>|iteration/)
  expect(featuresProtocol(null).split('\n')).toHaveLength(4)
})

test('what a later list is made from is told, and where it stands', () => {
  const backlog = [
    { kind: 'feedback', title: 'Slow door', source: { type: 'comment', id: 'c' } },
  ] as BacklogItem[]
  const inputs = { ...product.inputs, instructions: ' Offline first ' }
  const prompt = generatePrompt({
    ...generation,
    backlog,
    inputs,
    current: rows,
    shipped: SHIPPED,
    iteration: 4,
  })
  const blocks = [
    '<spec>',
    '<shipped>\n[',
    'Write .vask',
    'Rules:',
    'Offline first',
    '<backlog>',
    '<current>',
    'run:\nFewer',
  ]
  // The numbers are compared as numbers, because a plain sort would put 1000 before 200, and a
  // copy is sorted so that `places` keeps its order. A later block that is missing gives -1 and
  // fails as well.
  const places = blocks.map(block => prompt.indexOf(block))
  expect(places).toEqual([...places].sort((one, other) => one - other))
  expect(prompt).toContain(
    'taken from the backlog, the user’s instructions, the current list and the feedback below.',
  )
  // The prompt names just the sources it has: none here, and the feedback alone in the next check.
  expect(generatePrompt({ ...generation, iteration: 2, feedback: null })).toContain(
    'There is no backlog or instruction for iteration 2',
  )
  expect(generatePrompt({ ...generation, iteration: 2 })).toContain('taken from the feedback below.')
  const waiting = [{ id: 'cart', name: 'Cart', description: null, iteration: 1 }]
  // The backlog item carries the id of a feature that is built but not released, so the prompt has
  // to say that the item changes that feature.
  const change = [{ kind: 'feature', title: 'Cart', source: { type: 'feature_selection', id: 'cart' } }]
  const unreleased = generatePrompt({ ...generation, built: waiting, backlog: change as BacklogItem[] })
  // A dot doesn't match a line break, so this also fixes the layout: the note stands right above
  // the block, and the JSON is spread over several lines.
  expect(unreleased).toMatch(/the next release brings them.+\n<built>\n\[\n.+\n.+"cart"/)
  expect(unreleased).toContain('the item says what it is to become')
  expect(featuresProtocol(4)).toContain('\n- This is iteration 4 of a loop pipeline')
})
