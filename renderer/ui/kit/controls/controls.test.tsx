/*
 * Renders the form controls in a real browser and drives them with real presses and keys, because
 * much of what is checked is the browser's own behaviour: which button Enter submits through, what
 * a double click hits, where Tab goes. Two small stateful components, one that swaps a button for
 * another and one that holds a segmented control's value, stand in for callers, as the controls
 * keep no value of their own there. Spies record what reaches a caller. Locators look their
 * element up anew at each use, so they stay valid after a rerender. The last test runs the
 * accessibility check over many states at once.
 */
import { Play } from 'lucide-react'
import { useState } from 'react'
import { describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { expectAccessible } from '../../../for-tests/accessibility'
import {
  Button,
  Checkbox,
  Field,
  Input,
  RadioCard,
  SearchInput,
  SegmentedControl,
  Select,
  Switch,
  Textarea,
} from '.'

describe('a button that is loading', () => {
  // Enter in a text field makes the browser click the form's submit button, so a loading button
  // has to cancel that click as well as a direct one.
  test('ignores presses, and Enter in a field beside it submits nothing', async () => {
    const submit = vi.fn((event: React.FormEvent) => event.preventDefault())
    const press = vi.fn()
    // Built by a function so that the rerender changes nothing but the loading flag: React keeps
    // the same elements, and the focus stays in the text box for the second Enter.
    const form = (loading: boolean) => (
      <form onSubmit={submit}>
        <Input aria-label="Name" />
        <Button type="submit" icon={Play} loading={loading} onClick={press}>
          Save
        </Button>
      </form>
    )
    const screen = await render(form(true))
    const button = screen.getByRole('button')
    // Forced, so that the press is sent without waiting for the button to count as enabled, which
    // it doesn't while aria-disabled is set.
    await button.click({ force: true })
    await screen.getByRole('textbox').click()
    await userEvent.keyboard('{Enter}')
    expect(press).not.toHaveBeenCalled()
    expect(submit).not.toHaveBeenCalled()
    await expect.element(button).toHaveAttribute('aria-busy', 'true')
    // A button that is really disabled would lose the focus, so being busy must be told by aria
    // attributes alone.
    expect(button.element()).not.toHaveProperty('disabled', true)

    await screen.rerender(form(false))
    await userEvent.keyboard('{Enter}')
    // The spy was never reset: exactly one call in all shows both that Enter works again and that
    // the earlier one submitted nothing.
    expect(submit).toHaveBeenCalledOnce()
  })
})

/** Begins something, and then offers to stop it at the same place. */
function Work() {
  // Both branches give a Button at the same place and without a key, so React updates one DOM
  // button in place. The second click of a double click therefore lands on what has just become
  // Stop.
  const [works, setWorks] = useState(false)
  return works ? (
    <Button variant="danger" onClick={() => setWorks(false)}>
      Stop
    </Button>
  ) : (
    <Button onClick={() => setWorks(true)}>Begin</Button>
  )
}

test('a double click on what begins something doesn’t stop it', async () => {
  const screen = await render(<Work />)
  // The first click has a detail of 1 and begins the work; the second has a detail of 2, which the
  // danger variant swallows while the event is still being captured. The single click further down
  // has a detail of 1 again, and so it does stop the work.
  await screen.getByText('Begin').dblClick()
  await expect.element(screen.getByText('Stop')).toBeVisible()
  await screen.getByText('Stop').click()
  await expect.element(screen.getByText('Begin')).toBeVisible()
})

test('a field names, describes and marks the control in it', async () => {
  const screen = await render(
    <Field label="Repository" hint="owner/name" error="This repository already exists">
      <Input defaultValue="halden/intake" />
    </Field>,
  )
  const input = screen.getByRole('textbox', { name: 'Repository' })
  // The hint is passed as well, yet the description is the error alone: while there is an error,
  // aria-describedby points at it instead of the hint.
  await expect.element(input).toHaveAccessibleDescription('This repository already exists')
  await expect.element(input).toBeInvalid()

  // Without the error the description falls back to the hint. The given htmlFor replaces the
  // generated id on the label and the control together, so the locator still finds the input by
  // its name.
  await screen.rerender(
    <Field label="Repository" hint="owner/name" htmlFor="repository">
      <Input />
    </Field>,
  )
  await expect.element(input).toHaveAccessibleDescription('owner/name')
  await expect.element(input).toBeValid()
  await expect.element(input).toHaveAttribute('id', 'repository')
})

test('the dash of a box that stands for several outlives a press', async () => {
  // Nothing changes state here and no onChange is passed, so no rerender can bring the dash back
  // after the press. The box has to restore it in its own change handler.
  const screen = await render(<Checkbox label="All repositories" indeterminate checked={false} readOnly />)
  const box = screen.getByRole('checkbox', { name: 'All repositories' })
  await box.click()
  await expect.element(box).toBePartiallyChecked()
})

/**
 * The option that is off stands in the middle, so that an arrow has something to pass over. The
 * count of 0 is drawn too, as only an undefined count is left out.
 */
const SOURCES = [
  { value: 'github', label: 'GitHub' },
  { value: 'gitlab', label: 'GitLab', disabled: true },
  { value: 'address', label: 'Git address', count: 0 },
]

/**
 * Holds the value as a caller would, and reports each choice before it takes it, so that repeated
 * choices are recorded too.
 */
function Sources({ report }: { report: (value: string) => void }) {
  const [value, setValue] = useState('github')
  const choose = (next: string) => {
    report(next)
    setValue(next)
  }
  return <SegmentedControl label="Source" options={SOURCES} value={value} onChange={choose} />
}

describe('a segmented control', () => {
  test('is one tab stop, whose arrows pass over what is off and wrap', async () => {
    const report = vi.fn()
    const screen = await render(
      <>
        <Sources report={report} />
        <button type="button">After</button>
      </>,
    )
    // The enabled options are github and address. Right goes from 0 to 1, address; right again
    // gives 2 % 2 = 0, github; left gives -1 % 2 = -1, which at() reads as the last, address. The
    // next Tab leaves the group, since every segment but the taken one has a tabIndex of -1.
    await userEvent.tab()
    await userEvent.keyboard('{ArrowRight}')
    await expect.element(screen.getByRole('radio', { name: 'Git address' })).toHaveFocus()
    await userEvent.keyboard('{ArrowRight}')
    await userEvent.keyboard('{ArrowLeft}')
    expect(report.mock.calls.flat()).toEqual(['address', 'github', 'address'])
    await userEvent.tab()
    await expect.element(screen.getByText('After')).toHaveFocus()
  })

  test('reports the taken option again when it is pressed', async () => {
    const report = vi.fn()
    const screen = await render(<Sources report={report} />)
    // GitHub is taken from the start. A native radio would fire no change here, while the
    // segment's button reports every click.
    await screen.getByText('GitHub').click()
    expect(report).toHaveBeenCalledExactlyOnceWith('github')
  })
})

test('controls that are off, or only to be read, tell why and cannot be changed', async () => {
  const change = vi.fn()
  const screen = await render(
    <>
      <Button variant="disabled" title="Needs an internet connection" onClick={change}>
        Start
      </Button>
      <Switch label="Notify" checked disabled title="Set by the workspace" onChange={change} />
      <RadioCard title="Custom" readOnly checked={false} onChange={change} />
      <Select aria-label="Branch" readOnly onChange={change}>
        <option>main</option>
      </Select>
    </>,
  )
  // Each one gets there by another way: a variant, the disabled attribute, and readOnly, which the
  // radio card and the list turn into disabled.
  for (const control of [
    screen.getByTitle('Needs an internet connection'),
    screen.getByTitle('Set by the workspace'),
    screen.getByRole('radio', { name: 'Custom' }),
    screen.getByRole('combobox'),
  ]) {
    await expect.element(control).toBeDisabled()
    await control.click({ force: true })
    // The browser shows a title only where the pointer can hit the element, so a control that is
    // off must not have its pointer events turned off.
    expect(getComputedStyle(control.element()).pointerEvents).toBe('auto')
  }
  expect(change).not.toHaveBeenCalled()
})

test('every control is accessible in every state', async () => {
  // React warns about a checked or value without a handler; nothing here needs to react.
  const ignore = () => {}
  const screen = await render(
    <main>
      {(['primary', 'secondary', 'ghost', 'danger', 'link', 'light'] as const).map(variant => (
        <Button key={variant} variant={variant} icon={Play}>
          {variant}
        </Button>
      ))}
      <Button icon={Play} loading aria-label="Run" />
      <Field label="Name" error="Taken">
        <Input icon={Play} trailing="km" />
      </Field>
      <Field label="Branch" hint="3 branches">
        <Select>
          <option>main</option>
        </Select>
      </Field>
      <Field label="Premise">
        <Textarea />
      </Field>
      <SearchInput aria-label="Search" count={0} placeholder="Search projects" />
      <Input aria-label="Workspace ID" readOnly value="wks_7Qm2xV9a" />
      <Checkbox label="Post release notes" description="To the team’s channel" defaultChecked />
      <Switch label="Notify" checked={false} onChange={ignore} />
      <div role="radiogroup" aria-label="Template">
        <RadioCard name="t" title="Standard" description="10 stages" checked onChange={ignore} />
        <RadioCard name="t" title="Custom" marker="circle" icon={Play} checked={false} onChange={ignore} />
      </div>
      <SegmentedControl
        label="Filter"
        value="a"
        options={[
          { value: 'a', label: 'All', count: 12 },
          { value: 'b', label: 'Connected', count: 10 },
        ]}
        onChange={ignore}
      />
    </main>,
  )
  await expectAccessible()
  // Styles that depend on hovering apply only under the pointer, so the check is repeated with
  // each variant hovered in turn.
  for (const name of ['primary', 'secondary', 'ghost', 'danger', 'link', 'light']) {
    await screen.getByRole('button', { name, exact: true }).hover()
    await expectAccessible()
  }
})
