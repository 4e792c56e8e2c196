// What a project has produced, in the hands of those who review it: they comment on it, put in a copy of their own, and have
// the agent go on from there.

import { writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProgramDoubles } from '../doubles/programs'
import { fromPremiseToBuildPlan } from './first-stages'
import { picture } from './picture'

/** The SPEC as a reviewer has rewritten it. */
const OWN_SPEC = '# Guest Book\n\nGuests leave a greeting, and may take it back for a day.\n'
const COMMENT = 'Say who reads the greetings.'

test('an approved SPEC is replaced by hand, and the agent takes up what was said of it', () => {
  let programs!: ProgramDoubles
  return fromPremiseToBuildPlan(
    addedPrograms => {
      programs = addedPrograms
      programs.add('claude')
    },
    undefined,
    async page => {
      const { PATH = '', TMPDIR = '' } = programs.env
      const file = join(TMPDIR, 'SPEC.md')
      writeFileSync(file, OWN_SPEC)

      // It stands in for the system's file dialog, in which she picks that file.
      writeFileSync(join(PATH.split(delimiter)[0]!, 'zenity'), `#!/bin/sh\necho '${file}'\n`, { mode: 0o755 })

      const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
      const drawer = page.getByRole('region', { name: 'SPEC.md', exact: true })

      await page.getByRole('link', { name: 'Artifacts' }).click()
      await page.getByRole('row', { name: /^SPEC\.md/ }).click()
      await button('Add a comment').click()
      await page.getByPlaceholder('Write a comment…').fill(COMMENT)
      await button('Comment').click()
      await drawer.getByText(COMMENT).waitFor()
      expect(await button('Send as change request').isDisabled()).toBe(true)

      await button('Upload artifact').click()
      await button('Choose file…').click()
      await page.getByLabel('What changed').fill('Greetings can be taken back')
      await button('Upload v3').click()
      await page.getByText('Uploaded SPEC.md v3. Stage 01 is back in review.').waitFor()
      await drawer.getByText('v3 · Greetings can be taken back').waitFor()
      await picture(page, 'artifacts')

      await button('Changes in v3').click()
      await page
        .getByRole('dialog')
        .getByText('+Guests leave a greeting, and may take it back for a day.')
        .waitFor()
      await page.keyboard.press('Escape')

      await button('Send as change request').and(page.locator(':enabled')).click()
      await drawer.getByText('Sent as change request · run started').waitFor()
      const versions = drawer.getByRole('list', { name: 'Versions' })
      await versions.getByText('v4 · Run #3').waitFor()
      expect(programs.turns().at(-1)?.prompt).toContain(COMMENT)
    },
  )
})
