/*
 * Runs the snippet and path functions against real temporary folders and symbolic links, since
 * their answers depend on what the file system resolves. Each test compares whole results, so a
 * text that leaks through fails it just as a missing one does.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { testProduct } from '../for-tests'
import { finding } from './finding'
import { pathMapperFor, withSnippets } from './source'

test('a finding gets the line that it names, and nothing of what isn’t the repository’s to tell', async () => {
  const outside = mkdtempSync(join(tmpdir(), 'outside '))
  onTestFinished(() => rmSync(outside, { recursive: true }))
  writeFileSync(join(outside, 'notes.js'), 'mine')
  const root = testProduct({
    'src/pay.js': `  const a = 1  \n\n${'x'.repeat(500)}\n`,
    '.env': 'TOKEN=abc\n',
    '.env.example': 'TOKEN=\n',
  })
  // The target exists and is readable, so the expected null comes from where it lies and not from
  // a missing file.
  symlinkSync(join(outside, 'notes.js'), join(root, 'src/link.js'))
  const cases: [file: string, line: number | null, snippet: string | null, own?: string][] = [
    ['src/pay.js', 1, '  const a = 1'],
    ['src/pay.js', 2, null],
    ['src/pay.js', 3, `${'x'.repeat(399)}…`],
    ['src/pay.js', 9, null],
    ['src/pay.js', null, null],
    ['src/pay.js', 1, 'Its own', 'Its own'],
    ['src/gone.js', 1, null],
    ['src/link.js', 1, null],
    [`../${outside.split('/').at(-1)}/notes.js`, 1, null],
    ['.env.example', 1, 'TOKEN='],
    ['.env', 1, null],
    ['.env', 1, null, 'TOKEN=abc'],
  ]
  // Without an own snippet the key stays away: only an undefined snippet makes `withSnippets` read
  // the line.
  const found = cases.map(([file, line, , snippet]) =>
    finding({ severity: 'low', title: 'Hm', file, line, ...(snippet && { snippet }) }),
  )
  const snippets = (await withSnippets(root, found)).map(({ snippet }) => snippet)
  expect(snippets).toEqual(cases.map(([, , snippet]) => snippet))
})

test('where the checkout lies stays on this computer', async () => {
  const root = testProduct({})
  const text = `See ${root}/src/pay.js`
  const found = finding({ severity: 'low', title: text, snippet: text, fixHint: text })
  const see = 'See src/pay.js'
  expect(await withSnippets(root, [found])).toMatchObject([{ title: see, snippet: see, fixHint: see }])
})

test('a tool’s path is the repository’s, also behind a link and in a container', async () => {
  const root = testProduct({})
  const link = `${root} link`
  symlinkSync(root, link)
  onTestFinished(() => rmSync(link))
  const pathIn = await pathMapperFor(link, '/src')
  // Relative to the link, the second path starts with "..", so the real root decides and gives
  // "a.js".
  const paths = [`${link}/a.js`, `${root}/a.js`, `file://${root}/a.js`, '/src/a.js', './a.js', '', null]
  expect(paths.map(pathIn)).toEqual([...Array(5).fill('a.js'), null, null])
})
