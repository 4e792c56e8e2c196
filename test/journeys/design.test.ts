// The brand and the screens of a product, as a user has them made in the window: three marks to choose from, a color of the chosen
// one that isn't right yet, the screens drawn in the design application, and what the user changes there by hand.

import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { FEATURES, SPEC } from '../doubles/agents/sample-product.mjs'
import { startModel } from '../doubles/model/start'
import { installPenDev } from '../doubles/pen-dev'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

/**
 * The same string is typed into the token editor and later looked for in the files on main.
 * `toContain` compares case, so the application has to keep the spelling for the checks below to
 * hold.
 */
const BLUE = '#0B5FFF'

/**
 * Built from the sample product's own feature list, so the approved document and `FEATURES` can't
 * drift apart.
 */
const PRODUCT = `# PRODUCT.md — Guest book

## Features

### Phase 1

${FEATURES.features.map(({ name, description }) => `#### ${name}\n\n${description}\n`).join('\n')}`

test('a product gets its brand and its screens, and the repository what was approved', async () => {
  const model = await startModel()
  const { application, repository, world } = await openBegunProject({
    approved: { premise: ['SPEC.md', SPEC], features: ['PRODUCT.md', PRODUCT] },
    next: ['visual_identity', 'screen_flow', 'phase_breakdown'],
    files: { 'README.md': '# Guest book\n' },
    models: model.address,
  })

  const pen = installPenDev(join(world.folder, 'apps'))
  onTestFinished(() => pen.close())
  const { page } = application
  // Playwright ignores `exact` when the name is a regular expression, so it matters for strings
  // alone.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  // A button that is there but disabled doesn't match, so waiting for this locator means waiting
  // until the step can really be taken.
  const enabled = (name: string | RegExp) => button(name).and(page.locator(':enabled'))
  const dialog = page.getByRole('dialog')
  const readFromMain = (path: string) => repository.git('show', `main:${path}`)

  await enabled('Generate directions').first().waitFor()
  await picture(page, 'identity-new')
  await enabled('Generate directions').first().click()
  await page.getByText('Direction B · Ribbon').waitFor()
  await enabled('Select Direction B · Ribbon').click()
  await picture(page, 'identity-review')

  await enabled('Edit tokens').click()
  await dialog.getByLabel('Hex').first().fill(BLUE)
  await picture(page, 'identity-tokens')
  await dialog.getByRole('button', { name: 'Save tokens' }).click()
  // The approval is meant to cover the edited color, so the test goes on once the dialog has left
  // the DOM.
  await dialog.waitFor({ state: 'detached' })

  await enabled('Approve logo + styleguide').click()

  const generate = enabled('Generate screen flow').first()
  await generate.waitFor()
  await picture(page, 'screens-new')
  await generate.click()

  // This button becomes usable after a first run that leaves a feature without a screen; the
  // second run closes that gap.
  await enabled('Generate missing flow').waitFor()
  await picture(page, 'screens-gap')
  await button('Generate missing flow').click()
  await page.getByText('Every feature in scope has a screen.').waitFor()
  await picture(page, 'screens-covered')

  const { document } = await pen.shown()
  // Takes the first child that carries metadata. If none did, the next line would throw on
  // `frame.id`.
  const frame = document.children.find(({ metadata }) => metadata)!
  // `JSON.stringify` puts the id into the command as a quoted string. The change comes before the
  // approval, so the approved file has to contain it.
  await pen.change(`Update(${JSON.stringify(frame.id)}, { name: 'Changed by hand' })`)

  await enabled('Approve design.pen + DESIGN.md').click()
  await page.getByText('05 · Phase breakdown').first().waitFor()

  // The next stage can show up before main has the file. Until then `git show` fails, the catch
  // turns that into an empty string, and the poll tries again.
  await expect
    .poll(() => readFromMain('.vask/design/design.pen').catch(() => ''))
    .toContain('Changed by hand')
  for (const file of ['logo.svg', 'styleguide.md']) {
    // Read once, without polling: main already holds the design, which was approved after the
    // brand.
    expect(await readFromMain(`.vask/identity/${file}`)).toContain(BLUE)
  }
  expect(await readFromMain('.vask/identity/logo-inverse.svg')).toContain('#FFFFFF')
  expect(await readFromMain('.vask/identity/logo-mono.svg')).not.toContain(BLUE)
  // `toMatchObject` compares arrays by length too, so a single remaining gap would fail here.
  expect(JSON.parse(await readFromMain('.vask/design/screens.json'))).toMatchObject({ gaps: [] })
  expect(await readFromMain('.vask/specs/DESIGN.md')).toContain('#')

  // The design application is the user's own, and stays open.
  await pen.quit()
  expect(await application.quit()).toBe(0)
})
