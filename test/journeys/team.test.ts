// Two people in one workspace, each at their own computer.

import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addAccount } from '../../services/accounts/links'
import { hashPassword } from '../../services/accounts/passwords'
import { openDatabase } from '../../services/storage/database'
import { anotherComputer, openWorld, PASSWORD, signIn, startApplication } from './application'
import { picture } from './picture'

const RUI = 'rui@halden.example'
/** The team is asked for every 20 s. */
const SOON = { timeout: 30_000 }

test('who is invited is seen at work, until they quit', async () => {
  const world = await openWorld()
  const starting = startApplication({ world: anotherComputer(world) })
  const ines = await startApplication({ world })
  await signIn(ines.page, 'ines@halden.example', 'Halden Works')
  const db = await openDatabase(join(world.folder, 'services', 'data.db'))
  await addAccount(db, RUI, await hashPassword(PASSWORD), new Date())
  await db.destroy()

  const source = { mode: 'create', repositoryName: 'halden/guests', repositoryUrl: '' } as const
  const project = { name: 'Guest Book', premise: 'Guests leave a greeting.', source }
  await ines.page.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  await ines.page.evaluate(input => window.plovin!.pipeline.createProject(input), project)
  await ines.page.getByRole('link', { name: 'Team', exact: true }).click()
  await ines.page.getByText('You’re the only one here').waitFor()
  await ines.page.getByRole('button', { name: 'Invite member' }).first().click()
  await ines.page.getByLabel('E-mail addresses').fill(RUI)
  await ines.page.keyboard.press('Enter')
  await ines.page.getByText(`Invited ${RUI} as Product builder.`).waitFor()

  const rui = await starting
  await signIn(rui.page, RUI)
  await rui.page.getByRole('listitem').filter({ hasText: 'Guest Book' }).getByRole('button').first().click()
  await rui.page.waitForURL(/#\/pipeline/)

  const row = ines.page.getByRole('row', { name: 'Rui' })
  await expect.poll(() => row.textContent(), SOON).toMatch(/Active.*Guest Book/)
  await ines.page.getByRole('button', { name: /^Guest Book · 01/ }).waitFor()
  await picture(ines.page, 'team')
  expect(await rui.quit()).toBe(0)
  await expect.poll(() => row.textContent(), SOON).toMatch(/Offline.*Guest Book/)
  expect(await ines.quit()).toBe(0)
}, 180_000)
