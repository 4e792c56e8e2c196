/*
 * Renders `Markdown` in a browser and checks the DOM that results from hostile, repeated or
 * oversized source. The cases cover the replaced elements for links, pictures, tables and
 * headings, along with the id prefix that keeps footnotes of several texts apart.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import '../kit/tokens.css'
import { Markdown } from '.'

test('what the text brings along cannot act: HTML is text, scripts are no address, links open outside', async () => {
  const source = '<img src=x onerror=alert(1)> [run](javascript:alert(1)) https://halden.example'
  const screen = await render(<Markdown source={source} />)
  await expect.element(screen.getByText('<img src=x onerror=alert(1)>')).toBeVisible()
  expect(screen.container.querySelector('img')).toBeNull()
  // The word stays a link, but ReactMarkdown empties an address whose protocol it doesn't allow.
  expect(screen.getByText('run').element().getAttribute('href')).toBe('')
  const link = screen.getByRole('link', { name: 'https://halden.example' })
  await expect.element(link).toHaveAttribute('target', '_blank')
  await expect.element(link).toHaveAttribute('rel', 'noreferrer')
})

test('a footnote leads to its note and leaves the screen’s address alone', async () => {
  const source = 'Said[^1].\n\n[^1]: The note.'
  // The same text is drawn twice on purpose: both notes are number 1, and only the prefix from
  // `useId` makes their ids differ.
  const screen = await render(
    <>
      <Markdown source={source} />
      <Markdown source={source} />
    </>,
  )
  const before = window.location.href
  await screen.getByRole('link', { name: '1' }).first().click()
  // Following "#…" would add a fragment to the address. `Link` prevents that and scrolls to the
  // note itself.
  expect(window.location.href).toBe(before)
  const ids = [...screen.container.querySelectorAll('li[id]')].map(note => note.id)
  expect(new Set(ids).size).toBe(2)
})

test('in a message a heading is only a bold line, and nothing widens it', async () => {
  // The path is 301 characters without a space, and one cell holds 200 more, so both would
  // overflow 300 pixels unless the text breaks or the table scrolls in its wrapper.
  const source = `# Settled\n\n/${'path/'.repeat(60)}\n\n| a | b |\n|---|---|\n| ${'wide '.repeat(40)} | ${'x'.repeat(200)} |`
  const screen = await render(
    <div style={{ width: 300 }}>
      <Markdown variant="compact" source={source} />
    </div>,
  )
  expect(screen.container.querySelector('h1')).toBeNull()
  await expect.element(screen.getByText('Settled')).toBeVisible()
  const box = screen.container.firstElementChild!
  // Equal widths mean that nothing sticks out of the box.
  expect(box.scrollWidth).toBe(box.clientWidth)
  await expect.element(screen.getByRole('table')).toBeInTheDocument()
})

test('pictures are links and fetch nothing, also within another link', async () => {
  // Four cases: a picture with its own link, one inside a link, which adds only the word
  // "Picture", and two whose addresses don't start with http or https, which become plain words.
  const source =
    '![quay](https://a.example/?words) [![](https://b.example/?words)](https://c.example) ![plan](plan.png) ![x](//d.example)'
  const screen = await render(<Markdown source={source} />)
  await expect.element(screen.getByRole('link', { name: 'quay' })).toBeVisible()
  const links = screen.getByRole('link').elements()
  expect(links.map(link => link.getAttribute('href'))).toEqual([
    'https://a.example/?words',
    'https://c.example',
  ])
  expect(screen.container.querySelector('img')).toBeNull()
})
