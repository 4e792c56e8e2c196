/*
 * Renders `List` and `ListRow` in a real browser, since the checks depend on measured boxes, focus
 * and key presses. `Steps` supplies a plain row and a pressable one with an explanation and its
 * own button, at a width that each test picks. The tests then read positions and overflow from the
 * elements, or drive the row by keyboard and pointer and watch `aria-expanded`.
 */
import axe from 'axe-core'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { Button, Sign } from '..'
import { List, ListRow } from './list'

const LONG = 'Start the container on the test host and wait until it answers'
const WHY = 'Nothing answers on port 3000 inside the container, and nothing has been written to its log since'

/**
 * Holds the open state as a real caller would: `ListRow` only reports the press and shows the
 * `expanded` and children it is given.
 */
function Steps({ width, onRetry }: { width: number; onRetry?: () => void }) {
  const [open, setOpen] = useState(false)
  return (
    <main style={{ width }}>
      <List aria-label="Steps" inset={24}>
        <ListRow sign={<Sign state="done" />} name="Build" detail="linux/amd64" time="1m 12s" />
        <ListRow
          sign={<Sign state="failed" />}
          name={LONG}
          detail={WHY}
          time="2m 31s"
          tone="danger"
          expanded={open}
          onClick={() => setOpen(!open)}
          actions={
            <Button size="sm" onClick={onRetry}>
              Retry
            </Button>
          }
        >
          {open && <p>The setup names another port.</p>}
        </ListRow>
      </List>
    </main>
  )
}

// At 1000 pixels the explanation must start to the right of the name. At 400 it must start at or
// below the name's bottom edge.
test.each([
  ['beside the name, and is cut before it', 1000, true],
  ['under the name, which stays whole', 400, false],
])('what explains a line stands %s', async (_, width, beside) => {
  const screen = await render(<Steps width={width} />)
  const box = (text: string) => screen.getByText(text, { exact: true }).element()
  const name = box(LONG)
  const why = box(WHY)
  const short = box('linux/amd64')
  // Content no larger than its box in both directions means that the name isn't cut at either
  // width.
  expect(name.scrollWidth <= name.clientWidth && name.scrollHeight <= name.clientHeight).toBe(true)
  const nameAt = name.getBoundingClientRect()
  const whyAt = why.getBoundingClientRect()
  expect(whyAt.left > nameAt.right).toBe(beside)
  expect(whyAt.top >= nameAt.bottom).toBe(!beside)
  // Whatever the length of the names, things of one kind start at the same place.
  expect(short.getBoundingClientRect().left).toBe(whyAt.left)
  // Equal widths mean that nothing sticks out sideways, so the list needs no horizontal scrolling.
  const list = screen.getByRole('list', { name: 'Steps' }).element()
  expect(list.scrollWidth).toBe(list.clientWidth)
})

test('a line opens with the keyboard, and its own buttons leave it as it is', async () => {
  const retry = vi.fn()
  const screen = await render(<Steps width={800} onRetry={retry} />)
  const line = screen.getByRole('button', { name: LONG })
  // One Tab is enough: the first row has no `onClick`, so its name is a span that takes no focus,
  // and the second row's name comes before its Retry button.
  await userEvent.tab()
  await expect.element(line).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(line).toHaveAttribute('aria-expanded', 'true')
  await expect.element(screen.getByText('The setup names another port.')).toBeVisible()

  // The click bubbles up to the row, which ignores presses that began in a button. Otherwise the
  // open row would toggle to `false` here.
  await screen.getByRole('button', { name: 'Retry' }).click()
  expect(retry).toHaveBeenCalledOnce()
  await expect.element(line).toHaveAttribute('aria-expanded', 'true')
  expect((await axe.run(screen.container)).violations.map(({ id }) => id)).toEqual([])
})

test.each([800, 400])('a name that is a sentence is shown whole, %i pixels wide', async width => {
  const sentence = `${LONG}. ${WHY}. ${LONG}.`
  const screen = await render(
    <main style={{ width }}>
      <List aria-label="Scenarios">
        <ListRow wrapsName name={sentence} time="2s" />
      </List>
    </main>,
  )
  const name = screen.getByText(sentence).element()
  // Text running past the bottom of its box would make `scrollHeight` the larger of the two.
  expect(name.scrollHeight).toBe(name.clientHeight)
})
