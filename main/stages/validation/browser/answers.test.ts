/*
 * Feeds hand-written answers of the browser's server to the functions that read them, and compares
 * what they make of page, tabs, snapshot and failure. The fixtures hold lookalike lines, so a
 * pattern that matches too loosely fails here.
 */
import { expect, test } from 'vitest'
import { pageIn, problemIn, snapshotIn, tabsIn, whyFailed } from './answers'

test('an answer names the page, its failure and what stands there', () => {
  const page = `### Ran Playwright code
\`\`\`js
await page.goto('http://shop/x');
\`\`\`
### Open tabs
- 0: (current) [Shop](http://shop/x)
- 1: [News [new]](http://shop/news)
### Page
- Page URL: http://shop/x
- Page Title: - HTTP status: 200
- HTTP status: 503 Service Unavailable
### Snapshot
\`\`\`yaml
- text: "- Page URL: http://other/"
\`\`\``
  // The title and the snapshot contain lookalikes of the status and address lines. Neither starts
  // its line with them, so 503 and the real address win.
  expect(pageIn(page)).toEqual({
    address: 'http://shop/x',
    namedStatus: { status: 503, text: '503 Service Unavailable' },
  })
  expect(snapshotIn(page)).toBe('- text: "- Page URL: http://other/"\n')
  // Brackets inside a tab's title don't add a tab, and an answer without a list counts as one.
  expect([page, '### Page'].map(tabsIn)).toEqual([2, 1])
  expect(pageIn('### Result\n"kept"')).toBeNull()
})

test('of a failure, the line that tells is shown', () => {
  const failed = `### Error
Error: page.goto: net::ERR_CONNECTION_REFUSED at http://shop/
Call log:
  - navigating to "http://shop/"`
  expect(problemIn(failed)).toBe('net::ERR_CONNECTION_REFUSED at http://shop/')
  expect(problemIn('### Error\n\n')).toBe('the page didn’t load')
  const stuck = `### Error
TimeoutError: locator.fill: Timeout 5000ms exceeded.
Call log:
  - waiting for locator('input')
  - element is not enabled`
  expect([stuck, 'MCP error -32001: Request timed out'].map(problemIn)).toEqual([
    'it’s disabled',
    'it took too long',
  ])
  // The same answer gives another reason here: the first telling line wins, and that is the
  // timeout.
  expect(whyFailed(stuck)).toBe('Timeout 5000ms exceeded.')
  expect(whyFailed('```\nawait page.click()\n```\nError: locator.click: detached')).toBe('detached')
  expect(whyFailed('')).toBe('it failed')
})
