/*
 * Checks what the display parts tell their reader, by text, role, accessible name and color rather
 * than by class names. Pure rules, such as the initials, are tested as plain functions from tables
 * of cases; the rest is rendered in a browser, so that links, styles and roles are read back from
 * the real DOM. The design tokens are loaded because one test compares a drawn color with the
 * token behind it.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { Avatar, initials } from './avatar'
import { LinkedText } from './linked-text'
import { InlineAlert, Toast } from './notices'
import { Badge } from './pills'
import { ProgressBar, StageProgress } from './progress'

// Middle words are skipped and one word gives one letter. A bracket is passed over because a word
// starts at a letter or digit. The “𝒜” takes two UTF-16 units, so taking the first unit alone
// would break it; a blank name matches no word and gives an empty text.
test.each([
  ['Ines Moreau', 'IM'],
  ['ana de la cruz', 'AC'],
  ['Plovin', 'P'],
  ['Élodie (contractor)', 'ÉC'],
  ['𝒜lex Берг', '𝒜Б'],
  ['  ', ''],
])('the initials of "%s" are "%s"', (name, letters) => expect(initials(name)).toBe(letters))

// Punctuation after an address stays outside the link, but a closing bracket that belongs to a
// pair within the address stays inside.
test.each([
  ['See https://a.example/x.', 'https://a.example/x'],
  ['(https://a.example/wiki/Shop_(place))', 'https://a.example/wiki/Shop_(place)'],
  ['“https://a.example/x”…', 'https://a.example/x'],
  ['https://a.example/?a=(1)&b=2, and', 'https://a.example/?a=(1)&b=2'],
])('in %j, %s can be clicked', async (text, address) => {
  const { container } = await render(<LinkedText text={text} />)
  // The whole text has to survive the splitting, including what stands around the link.
  expect(container.textContent).toBe(text)
  expect(Array.from(container.querySelectorAll('a'), link => link.href)).toEqual([address])
})

test('the commands in a note stand apart from its words', async () => {
  const text = 'Run “git switch main” and “git merge origin/main” there, and keep “a b”.'
  const { container } = await render(<InlineAlert tone="warning">{text}</InlineAlert>)
  expect(Array.from(container.querySelectorAll('code'), code => code.textContent)).toEqual([
    'git switch main',
    'git merge origin/main',
  ])
  // The quotes around the two commands are gone, since the code style now sets them apart, while
  // “a b” is no git command and keeps its own.
  expect(container.textContent).toBe('Run git switch main and git merge origin/main there, and keep “a b”.')
})

test('an avatar is named, and colored by its name unless a color is given', async () => {
  const screen = await render(
    <>
      <Avatar name="Ada" />
      <Avatar name="Ines" color={5} />
    </>,
  )
  // Reads the attribute as written, because the computed style would have put a color in place of
  // the variable's name.
  const background = (name: string) => screen.getByRole('img', { name }).element().getAttribute('style')
  // 65 + 100 + 97 = 262, the third of five.
  expect(background('Ada')).toContain('--color-avatar-3')
  // Given colors count from 1: (5 - 1) % 5 = 4, and adding 1 gives 5 again.
  expect(background('Ines')).toContain('--color-avatar-5')
})

// The value is a fraction of 1: what lies outside 0 to 1 is held to the nearest end, NaN counts as
// nothing, and one decimal is kept.
test.each([
  [1.2, '100'],
  [-1, '0'],
  [0.12345, '12.3'],
  [Number.NaN, '0'],
])('a share of %s is shown as %s percent', async (value, percent) => {
  const screen = await render(<ProgressBar value={value} label="Storage" />)
  await expect
    .element(screen.getByRole('progressbar', { name: 'Storage' }))
    .toHaveAttribute('aria-valuenow', percent)
})

test('a project’s line tells each stage', async () => {
  const screen = await render(<StageProgress stages={['done', 'needs_review', 'running', 'queued']} />)
  // Only “done” counts; a stage that waits for review does not.
  await expect.element(screen.getByRole('img', { name: '1 of 4 stages done' })).toBeInTheDocument()
  await expect.element(screen.getByTitle('Stage 03 — Running')).toBeInTheDocument()
  const color = (title: string) => getComputedStyle(screen.getByTitle(title).element()).backgroundColor
  const token = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name)
  // The token is passed through an element's style so that the browser writes it in the same
  // notation as the computed color; compared as raw text, equal colors could differ.
  const expected = document.createElement('i')
  expected.style.backgroundColor = token('--color-warning')
  expect(color('Stage 02 — Needs review')).toBe(expected.style.backgroundColor)
})

// “toString” is there because every plain object inherits a property of that name: a careless
// lookup would find it and take it for a known status.
test('a badge draws what its status says, and nothing for one that it doesn’t know', async () => {
  const screen = await render(
    <>
      <Badge status="failed" variant="connected" />
      <Badge status="canceled" />
      <Badge status="toString" />
    </>,
  )
  expect(screen.container.textContent).toBe('Failed')
})

// The alert role makes a screen reader speak at once, while status waits for a pause, so the
// warning gets the quieter role and the failure the louder.
test('only bad news interrupts', async () => {
  const close = vi.fn()
  const screen = await render(
    <>
      <InlineAlert tone="warning">Token expires</InlineAlert>
      <Toast tone="danger" onClose={close}>
        Couldn’t save.
      </Toast>
    </>,
  )
  await expect.element(screen.getByRole('status')).toHaveTextContent('Token expires')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Couldn’t save.')
  await screen.getByRole('button', { name: 'Dismiss' }).click()
  expect(close).toHaveBeenCalledOnce()
})
