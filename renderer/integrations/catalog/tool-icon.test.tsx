/*
 * Renders the marks in a browser and reads the resulting DOM: labels, circles, sizes, mask ids and
 * component identity.
 */
import { UsersRound } from 'lucide-react'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { ToolBrandIcon, ToolIcon, toolIconComponent } from '.'

test('marks are named unless they decorate, and one that is missing is a plain disc', async () => {
  const screen = await render(
    <>
      <ToolBrandIcon toolId="github" />
      <ToolBrandIcon toolId="docker" decorative />
      <ToolBrandIcon toolId="teams" decorative />
      <ToolBrandIcon toolId="telegraph" />
      <ToolIcon toolId="figma" />
    </>,
  )
  const names = screen
    .getByRole('img')
    .elements()
    .map(mark => mark.getAttribute('aria-label'))
  expect(names).toEqual(['GitHub', 'Microsoft Teams'])
  expect(screen.container.querySelectorAll('circle')).toHaveLength(1 + 2)
})

test('a mark of two has room for both', async () => {
  const screen = await render(<ToolBrandIcon toolId="lint_typecheck" size={4} />)
  const pair = screen.container.firstElementChild as HTMLElement
  // At size 4 the gap is 0.48, which rounds to 0 and is raised to 1px; each mark is 3.68 wide,
  // rounded to 4.
  expect([pair.style.gap, pair.firstElementChild?.getAttribute('width')]).toEqual(['1px', '4'])
})

test('two marks with cut-outs don’t take each other’s', async () => {
  const screen = await render(
    <>
      <ToolIcon toolId="sharepoint" />
      <ToolIcon toolId="sharepoint" />
    </>,
  )
  const ids = [...screen.container.querySelectorAll('mask')].map(mask => mask.id)
  // Each mark brings two masks. An id is looked up in the whole document, so a shared one would
  // cut the second mark with the first one's mask.
  expect(new Set(ids).size).toBe(4)
  expect(ids[0]).toMatch(/^sharepoint[\w-]+-circles$/)
})

test('a tool’s icon component is the same at every call', async () => {
  // A tool with a sign gets that icon itself, with no wrapper around it.
  expect(toolIconComponent('bmad')).toBe(UsersRound)
  const Github = toolIconComponent('github')
  expect(toolIconComponent('github')).toBe(Github)
  const screen = await render(<Github />)
  // Without a size the wrapper passes 20, not the 16 that `ToolIcon` would take by itself.
  expect(screen.container.querySelector('svg')?.getAttribute('width')).toBe('20')
})
