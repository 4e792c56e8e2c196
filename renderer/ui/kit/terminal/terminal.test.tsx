/*
 * Checks in a browser what only real layout and styles can show: scroll positions, how much of a
 * long log is in the DOM, and computed colours. `Log` passes its line count to `useStickToEnd` and
 * spreads the result onto `Terminal`, so a rerender with a higher count stands for new output.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { LogLines } from './log-lines'
import { useStickToEnd } from './stick-to-end'
import { LogLine, Terminal, TerminalLine } from './terminal'

function Log({ lines, height = 200 }: { lines: number; height?: number }) {
  const end = useStickToEnd(lines)
  // The hook has already run when nothing is drawn, so the test can start at 0 lines and have the
  // scrolling body appear only with a later render.
  if (!lines) return null
  return (
    <Terminal live title="Run #9" style={{ height }} {...end}>
      {Array.from({ length: lines }, (_, line) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines only ever come after the others
        <TerminalLine key={line}>line {line}</TerminalLine>
      ))}
    </Terminal>
  )
}

test('a log follows its end until the reader scrolls up, and again once they are back', async () => {
  const screen = await render(<Log lines={0} />)
  await screen.rerender(<Log lines={40} />)
  const body = screen.getByRole('log', { name: 'Run #9' }).element()
  const toEnd = () => body.scrollHeight - body.clientHeight - body.scrollTop
  // Settles on the scroll event, so each call has to move the body: setting the position it
  // already has fires no event, and the test would hang.
  const scrollTo = (top: number) =>
    new Promise(done => {
      body.addEventListener('scroll', done, { once: true })
      body.scrollTop = top
    })
  expect(toEnd()).toBeLessThan(2)
  await scrollTo(100)
  await screen.rerender(<Log lines={60} />)
  // Rounding tolerates a few pixels: from 95 to just under 105 counts as still at 100.
  expect(Math.round(body.scrollTop / 10)).toBe(10)
  // Stopping 20 pixels short of the end already counts as being back.
  await scrollTo(body.scrollHeight - body.clientHeight - 20)
  await screen.rerender(<Log lines={80} />)
  expect(toEnd()).toBeLessThan(2)
  // No line is added here. The box loses 80 pixels of height, so an unchanged `scrollTop` would
  // leave the end about that far below.
  await screen.rerender(<Log lines={80} height={120} />)
  await expect.poll(toEnd).toBeLessThan(2)
})

test('of a long log, only what is near the reader is drawn line by line, and all of it can be found', async () => {
  const lines = Array.from({ length: 20_000 }, (_, at) => ({ text: `line ${at}` }))
  const screen = await render(
    <Terminal title="Build" style={{ height: 200 }}>
      <LogLines lines={lines}>{({ text }) => <TerminalLine key={text}>{text}</TerminalLine>}</LogLines>
    </Terminal>,
  )
  const body = screen.getByRole('log', { name: 'Build' }).element()
  const drawn = () => body.querySelectorAll('div > div').length
  // Drawn lines are separate elements with no newline between them, so this match needs text that
  // is present without being drawn as lines.
  expect(body.textContent).toContain('line 7000\n')
  await expect.element(screen.getByText('line 0', { exact: true })).toBeInTheDocument()
  body.scrollTop = 10_000 * 19
  await expect.element(screen.getByText('line 10000', { exact: true })).toBeInTheDocument()
  expect(drawn()).toBeLessThan(5000)
})

test('a message has its level’s tone unless it brings its own', async () => {
  const screen = await render(
    <>
      <LogLine level="ERROR">refused</LogLine>
      <LogLine level="ERROR" tone="muted">
        ignored
      </LogLine>
    </>,
  )
  // Finds the message's own span. The level label is a separate span and keeps its level's tone
  // even when `tone` is given.
  const color = (text: string) => getComputedStyle(screen.getByText(text).element()).color
  expect(color('refused')).toBe('rgb(246, 135, 135)')
  expect(color('ignored')).toBe('rgb(134, 144, 161)')
})
