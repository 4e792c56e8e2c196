/*
 * Checks what is kept of a screens.json that an agent has written, and how well the screens then
 * cover the product's features. Input goes in as raw text, since parsing must cope with wrong
 * types, stray text and unusable entries without failing as a whole. Coverage is tested apart from
 * that, on ready-made screens that already say whether their frame was found.
 */
import { expect, test } from 'vitest'
import { coverageOf, parseInventory, renderInventory } from './inventory'
import type { Gap, ShownScreen } from './records'

const ANY: ReadonlySet<string> = new Set()
/**
 * Without an id in `more`, the screen's id is made from its name.
 */
const screen = (name: string, more: object = {}) => ({ nodeId: `n-${name}`, name, ...more })
const read = (file: object, known = ANY) => parseInventory(JSON.stringify(file), known)!

test('an agent’s file is read as far as it can be used, and written so that it reads the same', () => {
  // Both check-in screens lead to the same id, so the second becomes check-in-2. Steps may name
  // the agent's id or the final one: "Event List" and "event-list" are one step. "Check-in" is
  // neither, as only ids are looked up and not names, and is dropped.
  const inventory = read(
    {
      screens: [
        screen(' Check\n in ', { purpose: 'x'.repeat(90), features: ['check-in', 'unknown', 'check-in', 3] }),
        screen('Check-in', { nodeId: '1'.repeat(41) }),
        screen('Events', { id: 'Event List', features: 'check-in' }),
        screen('No frame', { nodeId: '' }),
        screen('Elsewhere', { nodeId: '../../x' }),
        screen('Elsewhere too', { nodeId: '..\\x' }),
        'Not a screen',
      ],
      flows: [
        { name: 'Arrive', steps: ['Event List', 'check-in', 'event-list', 'Check-in', 'gone'] },
        { id: 'arrive', name: 'Arrive again', steps: ['check-in-2'], features: ['check-in'] },
        { name: 'Nowhere', steps: ['gone'] },
        { steps: ['check-in'] },
      ],
      gaps: [
        { feature: 'check-in', screen: 'check-in', note: '' },
        { featureId: 'check-in', screenId: 'gone', note: 'No \u202eerror' },
        { feature: 'unknown', note: 'x' },
      ],
      components: ['Button', 'Button', '', 'Card'],
      breakpoints: [
        { name: 'desktop', width: '1440' },
        { name: 'phone', width: 389.5 },
        { name: 'a', width: '1440px' },
        { name: 'b', width: 0.4 },
        { name: 'c', width: 9999.6 },
        { width: 800 },
      ],
    },
    new Set(['check-in']),
  )
  // Widths are rounded before the range is checked: 389.5 becomes 390, 0.4 becomes 0 and 9999.6
  // becomes 10000, so the last two fall out. A gap whose screen is unknown stays, with null for
  // the screen, but one whose feature is unknown goes.
  expect(inventory).toEqual({
    screens: [
      {
        id: 'check-in',
        nodeId: 'n- Check in',
        name: 'Check in',
        purpose: 'x'.repeat(80),
        features: ['check-in'],
      },
      { id: 'check-in-2', nodeId: '1'.repeat(40), name: 'Check-in', purpose: '', features: [] },
      { id: 'event-list', nodeId: 'n-Events', name: 'Events', purpose: '', features: [] },
    ],
    flows: [
      { id: 'arrive', name: 'Arrive', steps: ['event-list', 'check-in'], features: [] },
      { id: 'arrive-2', name: 'Arrive again', steps: ['check-in-2'], features: ['check-in'] },
    ],
    gaps: [
      { featureId: 'check-in', screenId: 'check-in', note: 'Not fully covered.' },
      { featureId: 'check-in', screenId: null, note: 'No error' },
    ],
    components: ['Button', 'Card'],
    breakpoints: [
      { name: 'desktop', width: 1440 },
      { name: 'phone', width: 390 },
    ],
  })
  const shown = inventory.screens.map(each => ({ ...each, found: true, width: 1, height: 1 }))
  const text = renderInventory({ ...inventory, screens: shown })
  // Ids that are already clean and unique must survive another reading, or flows and gaps would
  // lose their screens.
  expect(parseInventory(text, ANY)).toEqual(inventory)
  expect(text).not.toContain('found')
})

test('names without Latin letters keep their ids, and without known features all are taken', () => {
  const ids = (...names: string[]) =>
    read({ screens: names.map(name => screen(name)) }).screens.map(s => s.id)
  const [search, booking] = ids('検索', '予約')
  expect(search).not.toBe(booking)
  // The id depends on the name alone, not on its place in the list or on the other screens.
  expect(ids('予約')).toEqual([booking])
  const { flows, gaps } = read({
    screens: [screen('予約', { id: '予約' })],
    flows: [{ name: 'A', steps: ['予約'] }],
    gaps: [{ feature: 'offline', note: 'x' }],
  })
  expect([flows[0]?.steps, gaps.length]).toEqual([[booking], 1])
  // Equal names are no reason to drop a screen, so only the limit of 80 cuts this list.
  expect(read({ screens: Array(81).fill(screen('A')) }).screens).toHaveLength(80)
})

test.each(['[]', 'null', '{"screens":[]}', '{"screens":{}}', 'I drew three screens.'])(
  '%s lists no screen',
  raw => expect(parseInventory(raw, ANY)).toBe(null),
)

test('it may stand in a code block', () => {
  const file = JSON.stringify({ screens: [screen('A')] })
  expect(parseInventory(`\ufeff\`\`\`json\n${file}\n\`\`\`\n`, ANY)?.screens).toHaveLength(1)
})

const shown = (found: boolean, ...features: string[]): ShownScreen => ({
  id: 's',
  nodeId: 'n',
  name: 'S',
  purpose: '',
  features,
  found,
  width: null,
  height: null,
})
const gap = (featureId: string, note = 'Told.'): Gap => ({ featureId, screenId: null, note })

// In the first case only "a" is covered. "b" is drawn, but the agent's gap outweighs that; the
// screen of "c" has no frame, so a gap is added; and the gap for "gone" is dropped, as no such
// feature exists. With no features there is nothing to check a gap against, so it stays and the
// count is 0.
test.each([
  [
    'what has no frame covers nothing, and what has a gap isn’t covered',
    ['a', 'b', 'c'],
    [shown(true, 'a', 'b'), shown(false, 'c')],
    [gap('b'), gap('gone')],
    { gaps: [gap('b'), gap('c', 'No screen covers it.')], covered: 1 },
  ],
  [
    'without a list of features, all gaps stand',
    [],
    [shown(true, 'a')],
    [gap('x')],
    { gaps: [gap('x')], covered: 0 },
  ],
])('%s', (_, features, screens, claimed, coverage) =>
  expect(
    coverageOf(
      features.map(id => ({ id })),
      screens,
      claimed,
    ),
  ).toEqual(coverage),
)
