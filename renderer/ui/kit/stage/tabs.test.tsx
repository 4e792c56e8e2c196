/*
 * Runs the tabs in a browser under a small parent that holds the open tab, since `Tabs` only
 * reports a choice and shows the `value` it is given.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { Tabs } from './tabs'

/**
 * A count of 0 still shows, as `Findings (0)`; only an undefined one is left out.
 */
const TABS = [
  { id: 'findings', label: 'Findings', count: 0 },
  { id: 'log', label: 'Log', disabled: true },
  { id: 'output', label: 'Output' },
]

function Strip() {
  const [tab, setTab] = useState('output')
  return <Tabs tabs={TABS} value={tab} onChange={setTab} label="Run detail" />
}

test('the arrows walk around the enabled tabs, and the focus goes along', async () => {
  const screen = await render(<Strip />)
  const findings = screen.getByRole('tab', { name: 'Findings (0)', exact: true })
  const output = screen.getByRole('tab', { name: 'Output', exact: true })
  await output.click()
  for (const [key, tab] of [
    ['{ArrowRight}', findings],
    ['{ArrowLeft}', output],
    ['{ArrowLeft}', findings],
  ] as const) {
    // Right from the last tab wraps to the first, left wraps back, and left again skips the
    // disabled `log`.
    await userEvent.keyboard(key)
    await expect.element(tab).toHaveAttribute('aria-selected', 'true')
    await expect.element(tab).toHaveFocus()
  }
})
