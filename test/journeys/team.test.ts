// Two people in one workspace, each at their own computer.

import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { addAccountFor, anotherComputer, openWorld, signIn, startApplication } from './application'
import { breakableLine } from './breakable-line'
import { picture } from './picture'

const RUI = 'rui@halden.example'

const inbox = (page: Page) => page.evaluate(() => window.plovin!.notifications.inbox())
/** The first time that conversations are read, nothing in them counts as new: only later messages are announced. */
const lookAtConversations = (page: Page) => page.evaluate(() => window.plovin!.team.conversations())

test('who is invited is seen at work, and their message is told once and found again', async () => {
  const world = await openWorld()
  const env = { PLOVIN_TEAM_WATCH: '1' }
  // His application starts alongside hers and is awaited further down, when the invitation has
  // been sent.
  const startingHis = startApplication({ world: anotherComputer(world) })
  const { page: ines, ...hers } = await startApplication({ world, env })

  await signIn(ines, 'ines@halden.example', 'Halden Works')
  await addAccountFor(RUI, world)

  const source = { mode: 'create', repositoryName: 'halden/guests', repositoryUrl: '' } as const
  const project = { name: 'Guest Book', premise: 'Guests leave a greeting.', source }
  await ines.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  await ines.evaluate(input => window.plovin!.pipeline.createProject(input), project)
  // This has to come before Rui writes. Otherwise his message would already be there at the first
  // reading and would never be announced.
  await lookAtConversations(ines)
  await ines.getByRole('link', { name: 'Team', exact: true }).click()
  await ines.getByText('You’re the only one here').waitFor()
  await ines.getByRole('button', { name: 'Invite member' }).first().click()
  await ines.getByLabel('E-mail addresses').fill(RUI)
  await ines.keyboard.press('Enter')
  await ines.getByText(`Invited ${RUI} as Product builder.`).waitFor()

  const { page: rui, ...his } = await startingHis
  await signIn(rui, RUI)
  // Opening the project is what her team list later shows as his present work.
  await rui.getByRole('listitem').filter({ hasText: 'Guest Book' }).getByRole('button').first().click()
  await rui.waitForURL(/#\/pipeline/)

  // Gives the conversation's id when the message was sent, null when the conversation could not be
  // opened, and false when sending failed. The check below therefore covers both steps.
  const conversation = await rui.evaluate(async () => {
    const { team } = window.plovin!
    const overview = await team.overview()
    // The workspace has two members, so the one who isn't Rui is Ines.
    const ines = overview.ok ? overview.data.members.find(member => !member.isYou) : null
    const opened = await team.open({ memberId: ines!.id })
    if (!opened.ok) return null
    // The line break is there on purpose: the notice expected below has a space in its place.
    const text = 'The guests\nwant to draw, too.'
    const sent = await team.send(opened.data.id, { text, attachments: [], clientId: 'client-1' })
    return sent.ok && opened.data.id
  })
  expect(conversation).toBeTruthy()

  const row = (page: Page) => page.getByRole('row', { name: 'Rui' })
  await expect.poll(() => row(ines).textContent()).toMatch(/Active.*Guest Book/)
  await ines.getByRole('button', { name: /^Guest Book · 01/ }).waitFor()
  await picture(ines, 'team')

  const message = { title: 'Rui', body: 'The guests want to draw, too.' }
  // The array has to match in length as well, so a second notice for the same message would fail
  // here.
  await expect.poll(() => inbox(ines)).toMatchObject([{ ...message, read: false }])

  await ines.evaluate(() => {
    location.hash = '#/notifications'
  })
  await picture(ines, 'notifications')
  await ines.getByRole('button', { name: 'Open chat: Rui' }).click()
  // The id comes from Rui's side, which shows that the notice leads to the very conversation he
  // wrote in.
  await ines.waitForURL(new RegExp(`#/team/messages/${conversation}`))
  // Nothing marks the notice as read explicitly; opening it has done so.
  expect(await inbox(ines)).toMatchObject([{ read: true }])

  expect(hers.output()).not.toMatch(/refused the notification|Watching the team|aren’t available/)
  expect(await hers.quit()).toBe(0)

  expect(await his.quit()).toBe(0)

  // The same world is started again after both have quit. Rui now counts as offline but keeps his
  // last project, and the message must still be one notice, already read, although the
  // conversations are looked at anew.
  const { page: again, ...hersAgain } = await startApplication({ world, env })
  await again.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  await lookAtConversations(again)
  await again.getByRole('link', { name: 'Team', exact: true }).click()
  await expect.poll(() => row(again).textContent()).toMatch(/Offline.*Guest Book/)
  expect(await inbox(again)).toMatchObject([{ ...message, read: true }])
  expect(await hersAgain.quit()).toBe(0)
})

/** Ends when messages can be written. */
async function openChatWith(page: Page, name: string) {
  await page.getByRole('link', { name: 'Team', exact: true }).click()
  await page.getByRole('row', { name }).getByRole('button', { name: 'Chat' }).click()
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
}

/**
 * Returns after the key press, without waiting until the message is shown or sent. Whoever needs
 * that has to wait for the text.
 */
async function say(page: Page, text: string) {
  await page.getByRole('textbox', { name: 'Message' }).fill(text)
  await page.keyboard.press('Enter')
}

/** The messages of the open chat, in its order. */
const messagesIn = (page: Page) => page.getByRole('log').getByRole('paragraph').allTextContents()

/** The variables with which the system's file dialog always gives this file. */
function installFileDialog(file: string) {
  // The folder is made next to the file and must not exist yet, so this can be called once for
  // each folder. The file itself may be written later, since the script merely prints its path.
  const bin = join(dirname(file), 'bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'zenity'), `#!/bin/sh\necho '${file}'\n`, { mode: 0o755 })
  // The new folder stands first in the path, so this zenity is found before one that is installed.
  return { PATH: `${bin}${delimiter}${process.env.PATH}` }
}

/** The number of unread messages in each conversation. */
const unreadCounts = (page: Page) =>
  page.evaluate(async () => {
    const listed = await window.plovin!.team.conversations()
    // A failed request gives false, which equals no list of counts, so a poll simply asks again.
    return listed.ok && listed.data.map(({ unreadCount }) => unreadCount)
  })

/** Waits until both have exactly these messages, in one order, whichever that is. */
const expectSameChat = (one: Page, other: Page, texts: string[]) =>
  expect
    .poll(async () => {
      // The order is compared between the two windows, the content after sorting. If both show “Hi
      // 1” before “Hello 1”, same is true and the texts are “Hello 1”, “Hi 1”; if one shows them
      // the other way round, same is false.
      const [here, there] = await Promise.all([messagesIn(one), messagesIn(other)])
      return { same: here.join() === there.join(), texts: here.toSorted() }
    })
    .toEqual({ same: true, texts: texts.toSorted() })

test('two people talk at the same time, and over a line that breaks', async () => {
  const world = await openWorld()
  const line = await breakableLine(world.services.addresses)
  // Rui's application alone gets the addresses of the breakable line. What happens to the line
  // later leaves Ines connected.
  const startingHis = startApplication({ world: anotherComputer(world), env: line.addresses })
  const photo = join(world.folder, 'quay.png')
  const { page: ines, ...hers } = await startApplication({ world, env: installFileDialog(photo) })

  await signIn(ines, 'ines@halden.example', 'Halden Works')
  await addAccountFor(RUI, world)
  await ines.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  await ines.evaluate(email => window.plovin!.workspace.invite(email, 'product_builder'), RUI)

  const { page: rui, ...his } = await startingHis
  await signIn(rui, RUI)
  await rui.getByRole('heading', { name: 'Projects', exact: true }).waitFor()
  await Promise.all([openChatWith(ines, 'Rui'), openChatWith(rui, 'Ines')])

  const texts: string[] = []
  for (const number of [1, 2, 3]) {
    const hello = `Hello ${number}`
    const hi = `Hi ${number}`
    // Both send at once, so either message may come first. The order in which they are noted below
    // doesn't matter, because the comparison sorts them.
    await Promise.all([say(ines, hello), say(rui, hi)])
    texts.push(hello, hi)
  }
  await expectSameChat(ines, rui, texts)

  // An open chat asks for its messages itself. If they came only with the list of conversations, which is asked for seldom, two
  // of them alone would take longer than this.
  const questions = ['Are you there?', 'Is it ready?', 'Shall we release?']
  const beganAt = Date.now()
  // Each question is sent after the one before has arrived, so the delays add up: three of them
  // must stay below 30 seconds, about 10 for each.
  for (const question of questions) {
    await say(ines, question)
    await rui.getByText(question).first().waitFor()
  }
  expect(Date.now() - beganAt).toBeLessThan(30_000)

  // The picture has to exist before the click on “Attach files”, as the dialog's script answers at
  // once with its path.
  await sharp({ create: { width: 2400, height: 1600, channels: 3, background: '#1d4ed8' } }).toFile(photo)
  await ines.getByRole('button', { name: 'Attach files' }).click()
  await ines.getByRole('button', { name: 'Send' }).click()
  for (const page of [ines, rui]) await page.getByRole('button', { name: 'View quay.png' }).waitFor()

  // Rui's message arrives, and he doesn't learn of it.
  line.loseAnswers()
  // Ines sees this message while Rui's window still holds it as unsent. Sending it again later
  // must not make a second one of it.
  await say(rui, 'At noon.')
  const unsentNotes = rui.getByRole('log').getByText('Goes out when the connection is back.')
  await unsentNotes.waitFor()
  await ines.getByText('At noon.').first().waitFor()

  line.cut()
  await say(rui, 'Or at one?')
  // The message whose answer was lost and the one written without a connection are both waiting
  // now.
  await expect.poll(() => unsentNotes.count()).toBe(2)
  await picture(rui, 'messages-offline')
  await say(ines, 'Noon is fine.')

  line.mend()
  // What Rui has written meanwhile is sent by itself.
  await rui.getByText('Noon is fine.').first().waitFor()
  // Twelve texts: six greetings, three questions and the three about noon. A repeated “At noon.”
  // would make thirteen and fail. The photo adds no text of its own.
  await expectSameChat(ines, rui, [...texts, ...questions, 'At noon.', 'Noon is fine.', 'Or at one?'])
  // One conversation with nothing unread: the open chat counts as read on both sides, also for
  // what came after the interruption.
  for (const page of [ines, rui]) await expect.poll(() => unreadCounts(page)).toEqual([0])

  await picture(ines, 'messages')

  expect(await his.quit()).toBe(0)
  expect(await hers.quit()).toBe(0)
})
