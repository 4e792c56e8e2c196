/*
 * Runs the catalog in a real browser, with the address's hash as its one input. The pure hash
 * parsers are checked by a table. The other tests render the whole screen, steer it by changing
 * the hash, and find the samples by test id or role. The hash outlives a test, so it is set back
 * before each one.
 */
import axe from 'axe-core'
import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../ui/kit/tokens.css'
import { CatalogScreen } from './catalog-screen'
import { CATALOG_HASH, catalogSection, isCatalogHash } from './route'

const goTo = (hash: string) => {
  window.location.hash = hash
}

beforeEach(() => goTo(CATALOG_HASH))

// A longer word or a query after the name is no match, while a lone closing slash still means the
// whole catalog. The section's name is kept as written, so "Forms/" keeps its capital and its
// slash.
test.each([
  ['#/__catalog', true, null],
  ['#/__catalog/', true, null],
  ['#/__catalog/forms', true, 'forms'],
  ['#/__catalog/Forms/', true, 'Forms/'],
  ['#/__catalogue', false, null],
  ['#/__catalog?x', false, null],
])('%s is a way to the catalog: %s, to its section: %s', (hash, isCatalog, section) => {
  expect([isCatalogHash(hash), catalogSection(hash)]).toEqual([isCatalog, section])
})

test('everything in the catalog can be used with assistive technology', async () => {
  const screen = await render(<CatalogScreen />)
  await expect.element(screen.getByTestId('catalog')).toHaveAttribute('data-section', 'all')
  // The dash in the prefix keeps the root's own test id, "catalog", out of the count.
  expect(screen.container.querySelectorAll('[data-testid^="catalog-"]')).toHaveLength(14)
  const { violations } = await axe.run(screen.container, {
    rules: {
      // The demos hold whole pages' heads and landmarks, so here they come more than once.
      'landmark-no-duplicate-banner': { enabled: false },
      'landmark-unique': { enabled: false },
      'page-has-heading-one': { enabled: false },
    },
  })
  // Comparing rule names and markup with an empty list, rather than counting, makes a failure
  // print the elements at fault.
  expect(violations.map(({ id, nodes }) => [id, nodes.map(node => node.html)])).toEqual([])
})

test('a section shown by itself starts in its telling state', async () => {
  goTo(`${CATALOG_HASH}/forms`)
  const screen = await render(<CatalogScreen />)
  await expect.element(screen.getByTestId('input-focus-control')).toHaveFocus()

  // There is no new render here: the mounted screen has to follow the hash by itself.
  goTo(`${CATALOG_HASH}/dialog`)
  const word = screen.getByRole('textbox', { name: 'Type DEPLOY to confirm' })
  const deploy = screen.getByRole('button', { name: 'Deploy to production' })
  await expect.element(word).toHaveFocus()
  await expect.element(deploy).toBeDisabled()
  // Two letters complete the word, so the field has to start with the rest of it. End puts the
  // caret behind that text wherever the focus left it.
  await userEvent.keyboard('{End}OY')
  await expect.element(deploy).toBeEnabled()
  await userEvent.keyboard('{Enter}')
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument()

  goTo(`${CATALOG_HASH}/nothing`)
  await expect.element(screen.getByText('Seção desconhecida: nothing')).toBeVisible()
})

// Adding twice gives Tool 3 and Tool 4. With Tool 3 removed, three tools are left, and a label
// taken from their count would be a second Tool 4; the next one has to be Tool 5.
test('tools that are added keep a label of their own', async () => {
  goTo(`${CATALOG_HASH}/chips`)
  const screen = await render(<CatalogScreen />)
  const editor = screen.getByTestId('tool-chip-editor')
  const add = editor.getByRole('button', { name: 'Add tool' })
  await add.click()
  await add.click()
  await editor.getByRole('button', { name: 'Remove Tool 3' }).click()
  await add.click()
  expect(editor.element().textContent).toBe('SemgrepPlaywrightTool 4Tool 5Add tool')
})
