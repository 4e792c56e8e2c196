import { expect, test } from 'vitest'
import { ACCIDENTS } from './accidents'
import { openWorld, signIn, startApplication } from './application'

test('what was typed two seconds ago outlives the end of everything at once', async () => {
  const world = await openWorld()
  const application = await startApplication({ world })
  const { page } = application
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('button', { name: 'New project' }).first().click()

  const premise = page.getByLabel('Premise')
  await premise.pressSequentially('A shop', { delay: 50 })
  // By now the browser has written the text to disk, and it would keep what comes next in memory for a minute.
  await page.waitForTimeout(7000)

  await premise.pressSequentially(' for tickets', { delay: 50 })
  await page.waitForTimeout(2000)

  await ACCIDENTS.everything({ application })

  const next = await startApplication({ world })
  await next.page.getByRole('button', { name: 'New project' }).first().click()
  expect(await next.page.getByLabel('Premise').inputValue()).toBe('A shop for tickets')
})
