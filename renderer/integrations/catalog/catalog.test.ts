/*
 * Checks how the catalog of tools is joined with a workspace's records, ordered, grouped and put
 * into words. The tests feed plain records to `mergeIntegrations` and pass the rows on to
 * `orderRows` or `groupRows`, as pure data without a screen or the bridge. The expectations lean
 * on the real catalog, so adding or moving a tool there can change the counts below.
 */
import { expect, test } from 'vitest'
import { TOOLS } from '../../../common/tools'
import type { IntegrationRecord, IntegrationStatus } from '../../../main/integrations/records'
import { orderRows } from './groups'
import { groupRows, mergeIntegrations, shortAgo } from './rows'
import { integrationPath, stagesCell, stagesProse, urgentText } from './wording'

/**
 * Carries an account even when disconnected, so that a test can see which fields survive the
 * merge.
 */
const record = (toolId: string, status: IntegrationStatus): IntegrationRecord => ({
  toolId,
  name: toolId,
  status,
  connectionType: 'ssh',
  tokenExpiry: '2026-03-07T14:07:00Z',
  config: { Account: 'halden' },
  lastUsedAt: null,
  recentCalls: [],
})

// `TOOL_GROUPS` sorts by place within a heading; two tools with the same pair would have no order
// of their own.
test('every tool has a place of its own below its heading', () => {
  const places = Object.values(TOOLS).map(({ group }) => group.join(' '))
  expect(new Set(places).size).toBe(places.length)
})

test('the tools of the standard pipeline are listed first, the others as in the catalog', () => {
  const ordered = orderRows(mergeIntegrations([])).map(row => row.toolId)
  // Twelve is the number of distinct tools in the standard stages. The first and the last are
  // pinned by name, the rest by the catalog's order.
  const standard = ordered.slice(0, 12)
  expect([standard[0], standard[11]]).toEqual(['chatgpt', 'nginx_proxy_manager'])
  expect(ordered.slice(12)).toEqual(Object.keys(TOOLS).filter(id => !standard.includes(id)))
})

test('what the workspace knows of a tool is joined to its row', () => {
  // GitHub comes twice because the later record must win, and `telegraph` because a record outside
  // the catalog must not add a row.
  const rows = mergeIntegrations([
    record('github', 'disconnected'),
    record('github', 'connected'),
    record('slack', 'disconnected'),
    record('telegraph', 'connected'),
  ])
  const row = (id: string) => rows.find(({ toolId }) => toolId === id)
  expect(rows.map(({ toolId }) => toolId)).toEqual(Object.keys(TOOLS))
  expect(row('github')).toMatchObject({ status: 'connected', connectionType: 'ssh' })
  // One that isn't connected is reached as the catalog says, but keeps what it left behind.
  expect(row('slack')).toMatchObject({ connectionType: 'api', config: { Account: 'halden' } })
  expect(row('docker')).toMatchObject({ status: 'disconnected', config: {}, recentCalls: [] })
})

test('a group counts its tools that can be connected, whatever the filter shows', () => {
  // `token_expiring` isn't `connected`, so Gemini passes neither the filter nor the count of
  // connected tools.
  const rows = mergeIntegrations([record('ollama', 'connected'), record('gemini', 'token_expiring')])
  expect(groupRows(rows)).toHaveLength(8)
  const shown = groupRows(rows, row => row.status === 'connected')
  // One row is shown, yet the total stays 6: both counts are taken before the filter.
  expect(shown).toMatchObject([{ label: 'AI agents', rows: [{ toolId: 'ollama' }], connected: 1, total: 6 }])
})

// The last case tells the two forms apart: the cell sorts and drops the repeated 8, while the
// sentence keeps the order and the repetition it was given.
test.each([
  [[], 'All stages', 'every stage'],
  [[6], '06', 'stage 06'],
  [[3, 4], '03 · 04', 'stages 03 and 04'],
  [[7, 8, 10], '07 · 08 · 10', 'stages 07, 08 and 10'],
  [[1, 2, 3, 4, 5, 6, 7], '01–07', 'stages 01, 02, 03, 04, 05, 06 and 07'],
  [[10, 8, 9, 8], '08–10', 'stages 10, 08, 09 and 08'],
])('stages %j are "%s" in a table and "%s" in a sentence', (stages, cell, prose) => {
  expect([stagesCell(stages), stagesProse(stages)]).toEqual([cell, prose])
})

// The values sit at the borders. One millisecond short of a day is 1439 whole minutes, hence 23h,
// and a time to come gives a negative count, which falls under one minute.
test.each([
  [59_000, 'just now'],
  [59 * 60_000, '59m ago'],
  [60 * 60_000, '1h ago'],
  [24 * 60 * 60_000 - 1, '23h ago'],
  [400 * 24 * 60 * 60_000, '400d ago'],
  [-60_000, 'just now'],
])('%d ms ago is "%s"', (ms, text) => {
  // The present is passed in as a fixed number, so the result doesn't depend on the clock.
  expect(shortAgo(new Date(1e12 - ms).toISOString(), 1e12)).toBe(text)
})

// Both parse to `NaN`, which must be caught before the comparisons, as it fails each of them and
// would end up as days.
test('without a readable time there is none to tell', () => {
  expect([shortAgo(null), shortAgo('yesterday')]).toEqual(['—', '—'])
})

test.each([
  ['github', 'github-main token expires in 6d', 'GitHub token expires in 6d'],
  ['telegraph', 'Telegraph token expires in 6d', 'Telegraph token expires in 6d'],
])('the most urgent problem of %s, "%s", reads "%s"', (toolId, message, text) => {
  expect(urgentText({ toolId, message, trouble: 'token expires in 6d' })).toBe(text)
})

// An unescaped `&` would end the parameter after `a`.
test('the way to a tool', () => {
  expect([integrationPath('a&b'), integrationPath()]).toEqual(['/integrations?tool=a%26b', '/integrations'])
})
