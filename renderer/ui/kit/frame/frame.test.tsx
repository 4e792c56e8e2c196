/*
 * Draws the breadcrumbs, the top bar and the sidebar's entries in a browser, since much of what is
 * checked depends on widths that only a real layout gives. Each tree stands in a `MemoryRouter`,
 * which the links need. The tests of the top bar put it into a box of fixed width and look at
 * which buttons have been reduced to their icons. The last test keeps one bar mounted and changes
 * its props step by step, so each step starts from what the one before has left, and their order
 * matters.
 */
import { Plug } from 'lucide-react'
import { MemoryRouter } from 'react-router'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import '../tokens.css'
import { Button } from '../controls'
import { Breadcrumbs, Topbar } from './bars'
import { NavItem } from './nav'

test('earlier crumbs lead back, the last one is where you are', async () => {
  // The middle crumb has no address and the last one has an address that must be ignored, so only
  // the first may become a link.
  const crumbs = [
    { label: 'Clinic Intake', to: '/pipeline' },
    { label: 'Pipeline' },
    { label: 'Loop view', to: '/loop' },
  ]
  const screen = await render(
    <MemoryRouter>
      <Breadcrumbs crumbs={crumbs} />
    </MemoryRouter>,
  )
  const links = screen.getByRole('navigation', { name: 'Breadcrumb' }).getByRole('link')
  expect(links.elements().map(link => link.textContent)).toEqual(['Clinic Intake'])
  await expect.element(screen.getByText('Loop view')).toHaveAttribute('aria-current', 'page')
})

test('a short crumb stays whole where a long one has to be cut', async () => {
  // The box of 260 px is too narrow for the long label but has room for the short one.
  const screen = await render(
    <MemoryRouter>
      <div style={{ width: 260 }}>
        <Breadcrumbs crumbs={[{ label: 'Warehouse returns and label printing' }, { label: 'Pipeline' }]} />
      </div>
    </MemoryRouter>,
  )
  // Text that overflows its own box has a `scrollWidth` greater than its `clientWidth`, which is
  // how a cut label shows.
  const isCut = (text: string) => {
    const crumb = screen.getByText(text).element()
    return crumb.scrollWidth > crumb.clientWidth
  }
  // Both are compared, because a trail that shrinks all its crumbs alike would cut "Pipeline" as
  // well.
  expect([isCut('Warehouse returns and label printing'), isCut('Pipeline')]).toEqual([true, false])
})

test('entries of the sidebar are named and marked in every state', async () => {
  // Starting at "/runs" makes the first entry the current one. It is also collapsed, and must
  // still be found by its name.
  const screen = await render(
    <MemoryRouter initialEntries={['/runs']}>
      <NavItem to="/runs" icon={Plug} label="Runs" collapsed />
      <NavItem to="/settings" icon={Plug} label="Settings" notice />
      <NavItem to="/metrics" icon={Plug} label="Metrics" disabled />
    </MemoryRouter>,
  )
  await expect.element(screen.getByRole('link', { name: 'Runs' })).toHaveAttribute('aria-current', 'page')
  await expect
    .element(screen.getByRole('link', { name: 'Settings' }))
    .toHaveAttribute('title', 'Settings — update available')
  // An `<a>` without `href` isn't a link to assistive technology by itself, so finding it by this
  // role also shows that the role is set.
  const off = screen.getByRole('link', { name: 'Metrics' })
  await expect.element(off).toHaveAttribute('aria-disabled', 'true')
  await expect.element(off).not.toHaveAttribute('href')
})

interface BarProps {
  width: number
  name?: string
  /** Why the quiet button is off. */
  reason?: string
  /** Then another button stands in the quiet one's place. */
  running?: boolean
}

/**
 * The first button changes its variant, its words and its state in the same place, so React
 * updates one `Button` and doesn't mount another. This way the test notices anything that a former
 * state leaves behind. `reason` both turns the button off and is its tooltip.
 */
const Bar = ({ width, name = 'Clinic Intake', reason, running }: BarProps) => (
  <MemoryRouter>
    <div style={{ width }}>
      <Topbar
        crumbs={[{ label: name, to: '/pipeline' }, { label: '09 · Automated validation' }]}
        actions={
          <>
            <Button variant={running ? 'danger' : 'ghost'} icon={Plug} title={reason} disabled={!!reason}>
              {running ? 'Cancel' : 'Download report'}
            </Button>
            <Button icon={Plug}>Re-run validation</Button>
          </>
        }
      />
    </div>
  </MemoryRouter>
)

// At 400 px it is enough that the first button gives up its words, so the second has to keep them.
test('only as many buttons give their words away as the bar needs', async () => {
  const actions = ['Download report', 'Roll back'].map(name => (
    <Button key={name} variant="ghost" icon={Plug}>
      {name}
    </Button>
  ))
  const screen = await render(
    <MemoryRouter>
      <div style={{ width: 400 }}>
        <Topbar crumbs={[{ label: '08 · Test deployment' }]} actions={actions} />
      </div>
    </MemoryRouter>,
  )
  // The search goes by accessible name, so a button that shows only its icon must still be called
  // by its words.
  const button = (name: string) => screen.getByRole('button', { name })
  await expect.element(button('Download report')).toHaveAttribute('data-icon-only')
  await expect.element(button('Roll back')).not.toHaveAttribute('data-icon-only')
})

test('quiet buttons give their words away before a crumb is cut, and take them back', async () => {
  const screen = await render(<Bar width={760} />)
  const quiet = screen.getByRole('button', { name: 'Download report' })
  const widthOf = (name: string) => screen.getByRole('button', { name }).element().clientWidth
  // Widths taken before the fonts have loaded could change afterwards, and `loud` is compared with
  // a later measurement.
  await document.fonts.ready
  const loud = widthOf('Re-run validation')
  // While the words are visible there is no tooltip. From here on, a title equal to the words
  // tells that only the icon is shown.
  await expect.element(quiet).not.toHaveAttribute('title')

  // At 600 px the quiet button shrinks below 40 px, while the other one keeps exactly the width it
  // had at 760 px.
  await screen.rerender(<Bar width={600} />)
  await expect.element(quiet).toHaveAttribute('title', 'Download report')
  expect([widthOf('Download report') < 40, widthOf('Re-run validation')]).toEqual([true, loud])
  // A tooltip given from outside comes before the button's own words, and must survive a change of
  // width from 600 to 620 px.
  await screen.rerender(<Bar width={600} reason="Needs an internet connection" />)
  await screen.rerender(<Bar width={620} reason="Needs an internet connection" />)
  await expect.element(quiet).toHaveAttribute('title', 'Needs an internet connection')
  // Without the reason, the words have to return as the tooltip, because the button still shows
  // only its icon.
  await screen.rerender(<Bar width={620} />)
  await expect.element(quiet).toHaveAttribute('title', 'Download report')
  // A "danger" button isn't among the quiet ones, so it must get its words back at the same width.
  // The width is polled, as it may settle only after the render.
  await screen.rerender(<Bar width={620} running />)
  await expect.poll(() => widthOf('Cancel')).toBeGreaterThan(50)
  await expect.element(screen.getByRole('button', { name: 'Cancel' })).not.toHaveAttribute('title')
  await screen.rerender(<Bar width={620} />)
  const crumb = screen.getByText('09 · Automated validation').element()
  // Equal widths mean that nothing of the crumb is cut: the room that the quiet button gave up was
  // enough.
  expect(crumb.scrollWidth).toBe(crumb.clientWidth)

  await screen.rerender(<Bar width={760} />)
  await expect.element(quiet).not.toHaveAttribute('title')
  // The bar is as wide as in the step before, and only the first crumb has grown: longer text
  // alone must make the button give its words away.
  await screen.rerender(<Bar width={760} name="Warehouse Returns and Label Printing" />)
  await expect.element(quiet).toHaveAttribute('title', 'Download report')
})
