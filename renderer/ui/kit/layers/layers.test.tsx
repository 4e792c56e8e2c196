/*
 * Exercises dialogs, menus and pop-overs in a real browser, because focus, scrolling, the top
 * layer and what lies under the pointer decide the results. Small components hold the open or
 * closed state as a screen would, so a layer that asks to close really leaves the page. The tests
 * act by keyboard and pointer, then look at what is shown, which callbacks ran and where the focus
 * is. Assertions that wait stand between the steps, so that a key isn't pressed before the layer
 * it is meant for has come or gone.
 */
import axe from 'axe-core'
import { type ComponentProps, useState } from 'react'
import { describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { atRest } from '../../../for-tests/at-rest'
import '../tokens.css'
import { Button, Input, RadioCard, Select } from '../controls'
import { Terminal } from '../terminal/terminal'
import { Dialog, Menu, MenuItem, MenuPanel, Popover } from '.'

const ignore = () => {}
/**
 * The keys go to whatever has the focus at that moment, so the steps before a press decide what it
 * does.
 */
const press = (keys: string) => userEvent.keyboard(keys)

/**
 * The entry that is off stands between the two others on purpose: the arrows have to step over it.
 */
function Actions({ onRename = ignore }: { onRename?: () => void }) {
  return (
    <Menu trigger={({ toggle }) => <Button onClick={toggle}>Actions</Button>}>
      {close => (
        <>
          <MenuItem label="Open" onClick={close} />
          <MenuItem label="Archive" disabled />
          <MenuItem
            label="Rename"
            onClick={() => {
              close()
              onRename()
            }}
          />
        </>
      )}
    </Menu>
  )
}

/**
 * Opens the menu 5 px from the window's right edge, where it has no room unless it is moved to the
 * left.
 */
function RowWithMenu({ onClose }: { onClose: () => void }) {
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  const [asking, setAsking] = useState(false)
  const close = () => {
    onClose()
    setAt(null)
  }
  // Doesn't call onClose, so that the spy counts just the closing that the menu itself asks for.
  // Both states change in one commit: the menu goes and gives the focus back to the button before
  // the dialog notes what had it. That is how the dialog later finds its way back to the button.
  const choose = () => {
    setAt(null)
    setAsking(true)
  }
  return (
    <>
      {asking && <Dialog title="Delete?" onClose={() => setAsking(false)} />}
      <Button onClick={() => setAt({ x: window.innerWidth - 5, y: 40 })}>More</Button>
      {at && (
        <MenuPanel at={at} onClose={close} aria-label="Project">
          <MenuItem label="Delete" onClick={choose} />
        </MenuPanel>
      )}
    </>
  )
}

/** A button that opens the dialog, as screens have it. */
function Opened({ children, ...dialog }: Partial<ComponentProps<typeof Dialog>>) {
  // The title stands before the spread props, so a test can replace it. The onClose stands after
  // them, so the dialog always closes through this state.
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>Ask</Button>
      {open && (
        <Dialog title="Question" {...dialog} onClose={() => setOpen(false)}>
          {children}
        </Dialog>
      )}
    </>
  )
}

/** The question about a row is answered after the row has gone. */
function Deletable() {
  // Deleting a row leaves the asked state as it is, so the dialog stays open while the button that
  // opened it is gone. The button before the list is there to show that the focus doesn't simply
  // go to the first one on the page.
  const [rows, setRows] = useState(['One', 'Two'])
  const [asked, setAsked] = useState<string | null>(null)
  return (
    <>
      <Button>Elsewhere</Button>
      <ul>
        {rows.map(row => (
          <li key={row}>
            <Button onClick={() => setAsked(row)}>{row}</Button>
          </li>
        ))}
      </ul>
      {asked && (
        <Dialog title="Delete?" onClose={() => setAsked(null)}>
          <Button onClick={() => setRows(rows.filter(row => row !== asked))}>Delete</Button>
        </Dialog>
      )}
    </>
  )
}

/**
 * One state change takes the first dialog away and brings the second. The field with autoFocus
 * comes second, so finding the focus there shows that the dialog didn't choose the first field
 * instead.
 */
function TwoSteps() {
  const [step, setStep] = useState(0)
  return (
    <>
      <Button onClick={() => setStep(1)}>Begin</Button>
      {step === 1 && (
        <Dialog key="one" title="One" onClose={ignore}>
          <Button onClick={() => setStep(2)}>Next</Button>
        </Dialog>
      )}
      {step === 2 && (
        <Dialog key="two" title="Two" onClose={() => setStep(0)}>
          <Input aria-label="Other" />
          <Input aria-label="Name" autoFocus />
        </Dialog>
      )}
    </>
  )
}

describe('a menu', () => {
  test('is walked with the arrows, past what is off, and gives the focus back', async () => {
    const screen = await render(<Actions />)
    const trigger = screen.getByRole('button', { name: 'Actions' })
    await trigger.click()
    const item = (name: string) => screen.getByRole('menuitem', { name })
    // Two entries can have the focus: Open at 0 and Rename at 1. Up, with none focused, gives
    // index -1, the last. Down from Rename gives (1 + 1) % 2 = 0, Open, and down again gives 1,
    // Rename.
    await press('{ArrowUp}')
    await expect.element(item('Rename')).toHaveFocus()
    await press('{ArrowDown}')
    await expect.element(item('Open')).toHaveFocus()
    await press('{ArrowDown}')
    await expect.element(item('Rename')).toHaveFocus()
    await press('{Enter}')
    await expect.element(screen.getByRole('menu')).not.toBeInTheDocument()
    await expect.element(trigger).toHaveFocus()
  })

  test('closes when a press, the focus or the page goes elsewhere', async () => {
    const screen = await render(
      <div style={{ height: 200, overflow: 'auto' }} data-testid="page">
        <Actions />
        <Input aria-label="Elsewhere" />
        <div style={{ height: 1000 }} />
      </div>,
    )
    const trigger = screen.getByRole('button', { name: 'Actions' })
    // The first way out is the trigger itself. A press on it belongs to the menu, so only its
    // toggle closes the menu. If the mouse button going down closed it already, the click that
    // follows would open it again.
    const leave: (() => unknown)[] = [
      () => trigger.click(),
      () => screen.getByRole('textbox').click(),
      async () => {
        // From the trigger, Tab passes the two entries that can have the focus and then reaches
        // the text field, where the focus counts as outside.
        for (let i = 0; i < 3; i++) await userEvent.tab()
      },
      () => screen.getByTestId('page').element().scrollBy(0, 10),
      () => window.dispatchEvent(new Event('resize')),
    ]
    for (const go of leave) {
      await trigger.click()
      await expect.element(screen.getByRole('menu')).toBeVisible()
      await go()
      await expect.element(screen.getByRole('menu')).not.toBeInTheDocument()
    }
  })

  test('keeps its presses from the row that it stands in', async () => {
    const openRow = vi.fn()
    const screen = await render(
      // biome-ignore lint/a11y: stands for a row that opens at a press
      <div onClick={openRow} onKeyDown={openRow}>
        <Actions />
      </div>,
    )
    await screen.getByRole('button', { name: 'Actions' }).click()
    // The trigger isn't part of the panel, so the press that opened the menu may reach the row.
    // What counts begins after it.
    openRow.mockClear()
    await screen.getByRole('menuitem', { name: 'Rename' }).click()
    expect(openRow).not.toHaveBeenCalled()
  })

  test('at the pointer starts on its first entry', async () => {
    const close = vi.fn()
    const screen = await render(<RowWithMenu onClose={close} />)
    await screen.getByText('More').click()
    await expect.element(screen.getByRole('menuitem')).toHaveFocus()
    expect(screen.getByRole('menu').element().getBoundingClientRect().right).toBeLessThanOrEqual(
      window.innerWidth,
    )
    await press('{Escape}')
    // Once, not twice: the panel stops listening before it gives the focus back. Otherwise the
    // focus arriving at the button, which is outside the panel, would ask to close again.
    expect(close).toHaveBeenCalledOnce()
    await expect.element(screen.getByText('More')).toHaveFocus()

    // A choice that leads on to a dialog: the focus waits for that to close, too.
    await press('{Enter}{Enter}')
    // The first Enter opens the menu again from the button, the second chooses Delete. This dialog
    // holds nothing but its closing button, which doesn't count as something to act on, so the
    // panel itself takes the focus.
    await expect.element(screen.getByRole('dialog')).toHaveFocus()
    await press('{Escape}')
    await expect.element(screen.getByText('More')).toHaveFocus()
  })
})

describe('a dialog', () => {
  // What Tab can reach is Close, the text field and the chosen radio button. Neither the other
  // radio button nor the footer's button may count as the last stop: the focus would then not wrap
  // after the chosen one, and would leave the dialog.
  test('holds the focus, and gives it back', async () => {
    const screen = await render(
      <Opened footer={<Button tabIndex={-1}>Never by Tab</Button>}>
        <Input aria-label="Name" />
        <RadioCard name="kind" title="One" checked onChange={ignore} />
        <RadioCard name="kind" title="Two" checked={false} onChange={ignore} />
      </Opened>,
    )
    await screen.getByText('Ask').click()
    await expect.element(screen.getByRole('textbox')).toHaveFocus()
    await userEvent.tab()
    await expect.element(screen.getByRole('radio', { name: 'One' })).toHaveFocus()
    await userEvent.tab()
    await expect.element(screen.getByRole('button', { name: 'Close' })).toHaveFocus()
    // Close comes first in the panel, so going backward from it has to wrap to the last stop, the
    // chosen radio button.
    await userEvent.tab({ shift: true })
    await expect.element(screen.getByRole('radio', { name: 'One' })).toHaveFocus()
    await press('{Escape}')
    await expect.element(screen.getByText('Ask')).toHaveFocus()
  })

  test('begins with something to act on, not with its log or its note', async () => {
    // The log and the note's button both stand before the footer's button, so taking simply the
    // first reachable element would give the wrong one.
    const screen = await render(
      <Opened footerNote={<Button>Checked just now</Button>} footer={<Button>Run again</Button>}>
        <Terminal>2 checks failed</Terminal>
      </Opened>,
    )
    await screen.getByText('Ask').click()
    await expect.element(screen.getByRole('button', { name: 'Run again' })).toHaveFocus()
  })

  test('stays when a double click has opened it', async () => {
    const screen = await render(<Opened />)
    // The first click opens the dialog, and its overlay then lies under the pointer for the second
    // press. That press has a detail of 2, which the overlay doesn't take as a wish to close.
    await screen.getByText('Ask').dblClick()
    await expect.element(screen.getByRole('dialog')).toBeVisible()
  })

  test('that takes the place of another returns the focus to where the first was opened', async () => {
    const screen = await render(<TwoSteps />)
    await screen.getByText('Begin').click()
    await screen.getByText('Next').click()
    await expect.element(screen.getByRole('textbox', { name: 'Name' })).toHaveFocus()
    await press('{Escape}')
    // The first dialog gave the focus back to Begin as it went, before the second noted its
    // opener. Without that order, the second would remember a button that has gone with the first.
    await expect.element(screen.getByText('Begin')).toHaveFocus()
  })

  test('that has deleted what it was opened from leaves the focus beside it', async () => {
    const screen = await render(<Deletable />)
    await screen.getByText('Two').click()
    // Has to be exact, or the title "Delete?" would match as well.
    await screen.getByText('Delete', { exact: true }).click()
    await expect.element(screen.getByText('Two')).not.toBeInTheDocument()
    await press('{Escape}')
    // The opener has gone along with its list item. The nearest place around it that is still on
    // the page is the list, and the first thing to focus in there is One.
    await expect.element(screen.getByText('One')).toHaveFocus()
  })

  test('stays open under what closes above it: a menu, an open list, another dialog', async () => {
    const screen = await render(
      <Opened>
        <Actions />
        <Select aria-label="Branch">
          <option>main</option>
          <option>develop</option>
        </Select>
        <Opened title="Inner" />
      </Opened>,
    )
    // Found by its name, because the inner dialog has the same role. That one is drawn into the
    // body, not into this element, so it is looked up from the screen further down.
    const outer = screen.getByRole('dialog', { name: 'Question' })
    await screen.getByText('Ask').click()

    await outer.getByText('Actions').click()
    await press('{Escape}')
    await expect.element(screen.getByRole('menu')).not.toBeInTheDocument()

    // The browser's own list takes this Escape. Nothing is checked right after it: if the key had
    // closed the dialog, the next step wouldn't find its button.
    await outer.getByRole('combobox').click()
    await press('{Escape}')

    await outer.getByText('Ask').click()
    await expect.element(screen.getByRole('dialog', { name: 'Inner' })).toBeVisible()
    await press('{Escape}')
    await expect.element(screen.getByRole('dialog', { name: 'Inner' })).not.toBeInTheDocument()

    await expect.element(outer).toBeVisible()
    // Shows that the dialog still hears Escape once nothing lies above it.
    await press('{Escape}')
    await expect.element(outer).not.toBeInTheDocument()
  })

  test('that a pop-over opened leaves the pop-over open, whatever is pressed in it', async () => {
    const screen = await render(
      <Popover trigger={({ toggle }) => <Button onClick={toggle}>Projects</Button>}>
        {() => (
          <Opened>
            <Input aria-label="Name" autoFocus />
          </Opened>
        )}
      </Popover>,
    )
    await screen.getByText('Projects').click()
    await screen.getByText('Ask').click()
    await screen.getByRole('textbox').click()
    const { x, y } = screen.getByRole('dialog', { name: 'Projects' }).element().getBoundingClientRect()
    // An open pop-over is in the browser's top layer and would cover the dialog, whatever the
    // z-index. Just inside the pop-over's corner, the overlay has to be the uppermost element,
    // which shows that the pop-over was lowered.
    expect(document.elementFromPoint(x + 5, y + 5)).toBe(document.querySelector('[data-layer="dialog"]'))
    // This press beside the panel is meant for the dialog alone. The pop-over doesn't count it as
    // outside, because it happens in a dialog that the pop-over isn't part of.
    await userEvent.click(document.querySelector('[data-layer="dialog"]')!, { position: { x: 5, y: 5 } })
    await expect.element(screen.getByRole('textbox')).not.toBeInTheDocument()
    await expect.element(screen.getByRole('dialog', { name: 'Projects' })).toBeVisible()
    await expect.element(screen.getByText('Ask')).toHaveFocus()
  })

  test('that is busy neither closes nor submits', async () => {
    const close = vi.fn()
    const submit = vi.fn()
    const dialog = (busy: boolean) => (
      <Dialog title="Create" busy={busy} onClose={close} onSubmit={submit}>
        <Input aria-label="Name" />
      </Dialog>
    )
    const screen = await render(dialog(true))
    // The spies don't close anything, so the dialog stays for every attempt. Enter sends the form
    // without a submit button because it has a single text field; a second one would stop the
    // browser from doing so.
    const tryAll = async () => {
      await screen.getByRole('textbox').click()
      await press('{Enter}')
      await press('{Escape}')
      // While busy, the button is disabled, and an ordinary click would wait for it to become
      // enabled. Force presses it regardless.
      await screen.getByRole('button', { name: 'Close' }).click({ force: true })
      await userEvent.click(document.querySelector('[data-layer="dialog"]')!, { position: { x: 5, y: 5 } })
    }
    await tryAll()
    expect(close).not.toHaveBeenCalled()
    expect(submit).not.toHaveBeenCalled()
    await screen.rerender(dialog(false))
    await tryAll()
    // Three of the attempts close: Escape, the button and the press beside the panel. Enter
    // accounts for the one submission. The same steps did nothing while busy, so it was busy that
    // held them back.
    expect(close).toHaveBeenCalledTimes(3)
    expect(submit).toHaveBeenCalledOnce()
  })

  test('with something unsaved asks before a slip closes it', async () => {
    const onClose = vi.fn()
    const screen = await render(
      <Dialog title="Setup" unsaved onClose={onClose}>
        <Input aria-label="Address" />
      </Dialog>,
    )
    // A locator searches anew at each use, so it can be made before the question exists and serves
    // both times that it appears.
    const question = screen.getByRole('alertdialog', { name: 'Discard your changes?' })
    await press('{Escape}')
    await expect.element(question).toBeVisible()
    // This Escape belongs to the question and means to keep editing, so the dialog below stays,
    // and its field gets the focus back.
    await press('{Escape}')
    await expect.element(question).not.toBeInTheDocument()
    await expect.element(screen.getByLabelText('Address')).toHaveFocus()
    await userEvent.click(document.querySelector('[data-layer="dialog"]')!, { position: { x: 5, y: 5 } })
    expect(onClose).not.toHaveBeenCalled()
    // Discarding calls the owner's onClose directly. By way of the dialog's own closing, unsaved
    // would only bring up the question again.
    await question.getByRole('button', { name: 'Discard changes' }).click()
    expect(onClose).toHaveBeenCalledOnce()
  })

  test('keeps its submission and presses from the form that it was opened in', async () => {
    // The dialog is drawn into the body, but React passes its events on along the component tree,
    // where the form is still around it. One spy listens for both submission and click, so either
    // one getting through would show.
    const outer = vi.fn()
    const inner = vi.fn()
    const screen = await render(
      // biome-ignore lint/a11y: stands for a form whose presses mean something
      <form onSubmit={outer} onClick={outer}>
        <Dialog title="Create" onClose={ignore} onSubmit={inner} footer={<Button type="submit">Go</Button>} />
      </form>,
    )
    await screen.getByText('Go').click()
    expect(inner).toHaveBeenCalledOnce()
    expect(outer).not.toHaveBeenCalled()
  })

  test('and an open menu in it are accessible', async () => {
    const screen = await render(
      <Dialog role="alertdialog" title="Delete Tidewatch?" subtitle="halden/tidewatch" onClose={ignore}>
        <Actions />
      </Dialog>,
    )
    await screen.getByText('Actions').click()
    // The subtitle is the description, tied to the dialog by its id.
    await expect.element(screen.getByRole('alertdialog')).toHaveAccessibleDescription('halden/tidewatch')
    // Half faded in, no text has its contrast yet.
    await atRest()
    // The region rule wants content to lie within landmarks, which a component rendered without a
    // page around it doesn't have.
    const { violations } = await axe.run(screen.baseElement, { rules: { region: { enabled: false } } })
    // Comparing ids and markup with an empty list, not just a count, makes a failure name the rule
    // and the elements concerned.
    expect(violations.map(({ id, nodes }) => [id, nodes.map(node => node.html)])).toEqual([])
  })
})
