// What happens on one computer is told on the other, and leads to where it happened.

import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { addAccount } from '../../services/accounts/links'
import { hashPassword } from '../../services/accounts/passwords'
import { openDatabase } from '../../services/storage/database'
import { anotherComputer, openWorld, PASSWORD, signIn, startApplication } from './application'
import { picture } from './picture'

const RUI = 'rui@halden.example'
/** Conversations are asked for every 15 s. */
const SOON = { timeout: 30_000 }

// Two applications share the services of one world. The colleague's sends a message, and the
// other, which alone is started with the team watch, has to tell of it. The long time limit covers
// two starts, a restart and the waits between the looks.
test('a colleague’s message is told once, and found again in the inbox, also after a restart', async () => {
  const world = await openWorld()
  const env = { PLOVIN_TEAM_WATCH: '1' }
  // Not awaited yet, so that both applications start at the same time. It is awaited once the
  // colleague's account exists and is invited.
  const starting = startApplication({ world: anotherComputer(world) })
  const ines = await startApplication({ world, env })
  await signIn(ines.page, 'ines@halden.example', 'Halden Works')
  // The account is written directly into the services' database, and has to be there before its
  // owner signs in below.
  const db = await openDatabase(join(world.folder, 'services', 'data.db'))
  await addAccount(db, RUI, await hashPassword(PASSWORD), new Date())
  await db.destroy()
  await ines.page.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  const source = { mode: 'create', repositoryName: 'halden/guests', repositoryUrl: '' } as const
  const project = { name: 'Guest Book', premise: 'Guests leave a greeting.', source }
  // A function that runs in the page gets a single argument, so both values travel in one array.
  await ines.page.evaluate(
    async ([input, email]) => {
      await window.plovin!.pipeline.createProject(input)
      await window.plovin!.workspace.invite(email, 'product_builder')
    },
    [project, RUI] as const,
  )
  const rui = await starting
  await signIn(rui.page, RUI)
  await rui.page.getByRole('listitem').filter({ hasText: 'Guest Book' }).waitFor()

  // The first look, 5 s after signing in, only shows how things stand.
  await sleep(7000)
  // Answers null when the conversation can't be opened, false when the message can't be sent, and
  // otherwise the conversation's id. The check below catches both failures, and the id is looked
  // for in the address later.
  const said = await rui.page.evaluate(async () => {
    const { team } = window.plovin!
    const overview = await team.overview()
    const ines = overview.ok ? overview.data.members.find(member => !member.isYou) : null
    const opened = await team.open({ memberId: ines!.id })
    if (!opened.ok) return null
    const text = 'The guests\nwant to draw, too.'
    const sent = await team.send(opened.data.id, { text, attachments: [], clientId: 'client-1' })
    return sent.ok && opened.data.id
  })
  expect(said).toBeTruthy()
  // The line break in the message has become a space in the notice. The list has to match in
  // length too, so a message told twice would fail here. The 30 s leave room for two rounds of
  // asking.
  await expect
    .poll(() => ines.page.evaluate(() => window.plovin!.notifications.inbox()), SOON)
    .toMatchObject([{ title: 'Rui', body: 'The guests want to draw, too.', read: false }])
  await ines.page.evaluate(() => {
    location.hash = '#/notifications'
  })
  await picture(ines.page, 'notifications')
  await ines.page.getByRole('button', { name: 'Open chat: Rui' }).click()
  await ines.page.waitForURL(new RegExp(`#/team/messages/${said}`))
  // Opening the conversation has to mark the notice as read by the time the address has changed:
  // this is asked once, without a poll.
  expect(await ines.page.evaluate(() => window.plovin!.notifications.inbox())).toMatchObject([{ read: true }])
  expect(ines.output()).not.toMatch(/refused the notification|Watching the team|aren’t available/)
  expect(await ines.quit()).toBe(0)

  const again = await startApplication({ world, env })
  await again.page.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  // Waits past the first look again. The inbox must still hold the one notice, marked as read, and
  // no second one for the same message.
  await sleep(7000)
  expect(await again.page.evaluate(() => window.plovin!.notifications.inbox())).toMatchObject([
    { title: 'Rui', read: true },
  ])
  expect(await rui.quit()).toBe(0)
  expect(await again.quit()).toBe(0)
}, 180_000)
