/*
 * Checks the Markdown report in two ways. One fixed input is compared with the whole expected
 * text, which pins down layout, counts and rounding. Then awkward strings are put into the
 * free-text fields, and the report is rendered to HTML with GitHub's Markdown extensions, as
 * tables need them. The texts read back from the HTML must equal what went in, so escaping is
 * judged by what a reader sees and not by how it is written.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import Markdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { expect, test } from 'vitest'
import type { ScenarioResult } from '../records'
import { type ReportInput, renderReport } from './report'

/**
 * A passed scenario with a screenshot and no trace; `more` comes last, so it overrides any of
 * these.
 */
const scenario = (key: string, more: Partial<ScenarioResult> = {}): ScenarioResult => ({
  key,
  feature: 'Tickets',
  name: 'Lists them',
  steps: [],
  id: null,
  status: 'passed',
  passedOnRetry: false,
  durationMs: 3400,
  error: null,
  trace: null,
  screenshot: `.vask/validation/screenshots/${key}.png`,
  ...more,
})

/**
 * There is one scenario for each status shown. The durations sit around the change in rounding:
 * 9999 ms is written as 10.0 s, 10,000 ms as 10 s. The queued scenario counts in the total of 4
 * but in none of the results, and having no screenshot it leaves 3 PNG files.
 */
const INPUT: ReportInput = {
  projectName: 'Box office',
  stage: { number: 9, name: 'Automated validation' },
  run: 4,
  target: 'https://test.shop.example',
  version: 'v12',
  agent: 'Claude Code',
  model: 'opus',
  durationMs: 42_400,
  summary: 'Sales hold; refunds don’t.',
  scenarios: [
    scenario('S-01'),
    scenario('S-02', {
      feature: 'Refunds',
      name: 'Refunds a ticket',
      status: 'failed',
      durationMs: 10_000,
      error: 'Step 2, expect_text “Refunded” on /refunds: not on the page',
      trace: '.vask/validation/traces/S-02.json',
    }),
    scenario('S-03', { status: 'flaky', durationMs: 9999, error: 'Step 1, goto /: timeout' }),
    scenario('S-04', { feature: 'Refunds', status: 'queued', durationMs: null, screenshot: null }),
  ],
  requirements: [
    { id: 'R-01', text: 'Tickets are listed', verified: true, evidence: ['S-01', 'S-03'], note: null },
    { id: 'R-02', text: 'Tickets can be refunded', verified: false, evidence: [], note: 'Never seen' },
  ],
}

// Scenarios are grouped by feature in the order in which the features first appear, so S-03 comes
// before S-02. S-03 has an error but no trace, so its line ends without one.
test('tells what was checked and what came of it', () =>
  expect(renderReport(INPUT)).toBe(`# Validation-report.md — Box office

> Stage 09 · Automated validation · run #4. Scenarios run by Plovin with Playwright against the test environment; requirements checked by Claude Code (opus).

## Result

- **Target:** https://test.shop.example (version v12)
- **Scenarios:** 4 · 1 passed · 1 flaky · 1 failed
- **Requirements verified:** 1/2
- **Duration:** 42 s

## Claude’s summary

Sales hold; refunds don’t.

## Requirements

| # | Requirement | Verified | Evidence | Note |
| --- | --- | --- | --- | --- |
| R-01 | Tickets are listed | yes | S-01, S-03 |  |
| R-02 | Tickets can be refunded | **no** | — | Never seen |

## Scenarios

### Tickets · 2 scenarios

| ID | Scenario | Result | Duration | Screenshot |
| --- | --- | --- | --- | --- |
| S-01 | Lists them | passed | 3.4 s | [S-01.png](screenshots/S-01.png) |
| S-03 | Lists them | flaky · passed on retry | 10.0 s | [S-03.png](screenshots/S-03.png) |

- **S-03** failed first: Step 1, goto /: timeout

### Refunds · 2 scenarios

| ID | Scenario | Result | Duration | Screenshot |
| --- | --- | --- | --- | --- |
| S-02 | Refunds a ticket | failed | 10 s | [S-02.png](screenshots/S-02.png) |
| S-04 | Lists them | not run | — | — |

- **S-02** failed: Step 2, expect_text “Refunded” on /refunds: not on the page (trace: traces/S-02.json)

## Outputs

- \`screenshots/\` — 3 PNG, one per scenario
- \`traces/\` — 1 trace (scenarios that failed at least once)
- \`scenarios.json\` — the plan the scenarios ran from
`))

/** Addresses become links by themselves. */
const texts = (html: string, tag: string) =>
  [...html.matchAll(new RegExp(`<${tag}>(.*?)</${tag}>`, 'gs'))].map(([, inside]) =>
    inside!.replace(
      /&(lt|gt|amp|quot|#x27);/g,
      (_, name: string) => ({ lt: '<', gt: '>', amp: '&', quot: '"' })[name] ?? "'",
    ),
  )

// Each string would mean something in Markdown, in a table or in HTML if it were written
// unescaped. The last one, 9999 characters long, shows that long text isn't cut.
test.each([
  'a | b',
  'a \\| b',
  'ends in \\',
  '`open | tick',
  '```js',
  '**bold** _it_ __init__ a_b ~~gone~~ *',
  '![x](https://evil.example/a.png) [y][z] [^1]',
  '<img src=x onerror=alert(1)> <!-- </td>',
  '&lt;b&gt; &#42; AT&T',
  '# heading #',
  '> quote',
  '- [ ] point',
  '12. first',
  '--- ===',
  '| --- | --- |',
  'word '.repeat(2000).trim(),
])('%.40s reads as it was written', text => {
  // The same text goes everywhere at once, since a heading, a paragraph, a table cell and a list
  // item each break on different characters. The blank line in the error would end a list item's
  // line.
  const markdown = renderReport({
    ...INPUT,
    projectName: text,
    summary: text,
    scenarios: [
      scenario('S-01', { feature: text, name: text, status: 'failed', error: `${text}\n\n${text}` }),
    ],
    requirements: [{ id: 'R-01', text, verified: false, evidence: ['S-01'], note: text }],
  })
  // Link tags are removed but their text stays, so an address that became a link and the
  // screenshot's link compare as plain words.
  const html = renderToStaticMarkup(
    createElement(Markdown, { remarkPlugins: [remarkGfm] }, markdown),
  ).replace(/<\/?a\b.*?>/g, '')
  // Exactly one first-level heading also proves that no text, such as `# heading #`, has started
  // another.
  expect(texts(html, 'h1')).toEqual([`Validation-report.md — ${text}`])
  expect(texts(html, 'h3')).toEqual([`${text} · 1 scenario`])
  expect(texts(html, 'p')).toContain(text)
  // The first five cells are the requirement's row, the next two begin the scenario's row. An
  // unescaped pipe would shift them, and emphasis taken from the text would leave tags inside a
  // cell.
  expect(texts(html, 'td').slice(0, 7)).toEqual([
    'R-01',
    text,
    '<strong>no</strong>',
    'S-01',
    text,
    'S-01',
    text,
  ])
  // The blank line between the two copies has become a single space, which keeps the error in one
  // list item.
  expect(texts(html, 'li')).toContain(`<strong>S-01</strong> failed: ${text} ${text}`)
})
