// AI teammates that carry a project on while a person looks at it and approves.

import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

/** In this time, the application looks twice for work that a teammate could go on with. */
const TWO_LOOKS_MS = 45_000

/** Titles of the notices that somebody is waited for, as `Quill is waiting on you`. */
const waitingNotices = async (page: Page) => {
  const items = await page.evaluate(() => window.plovin!.notifications.inbox())
  // Other notices are left out, and the order of the inbox is kept, which the comparisons below
  // rely on.
  return items.map(({ title }) => title).filter(title => title.includes('waiting'))
}

/** A teammate in the list of all. */
const rosterEntry = (page: Page, name: string) =>
  page.getByRole('region', { name: 'Roster' }).getByRole('listitem', { name })

// Quill works on the features, and the approval given in the talk lets Compass begin the plan. The
// test itself never assigns anything to Compass.
test('a teammate does what they are given, waits, and has the next one begin when told to approve', async () => {
  const { application, programs } = await openBegunProject({
    approved: {
      premise: ['SPEC.md', '# Guest Book\n\nGuests leave a greeting that the host looks after.\n'],
    },
    next: ['features', 'phase_breakdown'],
    files: { 'README.md': '# Guest Book\n' },
    env: { PLOVIN_TEAM_WATCH: '1' },
  })
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const mate = (name: string) => rosterEntry(page, name)
  const team = page.getByRole('link', { name: 'Agentic team' })

  await team.click()
  await page.getByText('No AI teammates yet').waitFor()
  // Atlas is what the dialog offers from the start, so nothing has to be changed.
  await addTeammate(page, 'Atlas', async () => {})
  await addTeammate(page, 'Quill', async dialog => {
    // Nobody types the name: choosing the role also puts Quill in place of Atlas, and the notice
    // that addTeammate waits for confirms it.
    await dialog.getByRole('radio', { name: 'Product lead' }).click()
    await dialog.getByLabel('Pair with').selectOption('Ines')
  })
  await addTeammate(page, 'Compass', async dialog => {
    await dialog.getByRole('radio', { name: 'Planner' }).click()
  })

  await button('Assign work').click()
  await page.getByRole('dialog').getByText('The work runs on your computer.').waitFor()
  // Nothing is chosen in the dialog. The button is pressed as soon as it can be, and the notice
  // below shows that the features of this project were preselected.
  await page.getByRole('dialog').getByRole('button', { name: 'Assign' }).and(page.locator(':enabled')).click()
  await page.getByText('Assigned “Features on Guest Book”.').waitFor()

  /** Opens the team from the notice, as soon as that is there: the team's screen has to know by then who waits. */
  async function openReview(name: string) {
    await expect.poll(() => waitingNotices(page)).toContain(`${name} is waiting on you`)
    await page.evaluate(() => {
      location.hash = '#/notifications'
    })
    await page.getByRole('button', { name: `Review: ${name}` }).click()
    await mate(name).getByText('Waiting on a human to review and approve.').waitFor()
  }

  await openReview('Quill')
  await picture(page, 'agentic-team')

  const message = page.getByRole('textbox', { name: 'Message to Quill' })
  const conversation = page.getByRole('log', { name: 'Conversation with Quill' })

  // The answer has to be planned before the message goes out, or the turn would begin without it.
  programs.planTurn(/Should I approve/, [{ say: 'The list is short enough. It is your call.' }])
  await message.fill('Should I approve this?')
  await message.press('Enter')
  await conversation.getByText('It is your call.').waitFor()
  // A question about approving must not count as an approval: the application's window is still
  // the only one, and the stage still waits.
  expect(page.context().pages()).toHaveLength(1)
  await mate('Quill').getByText('Waiting on a human to review and approve.').waitFor()

  // This message is an instruction, so a window opens to confirm it. The wait for it begins before
  // sending, so that it can't be missed.
  const opening = page.context().waitForEvent('page')
  await message.fill('Good. Approve it.')
  await message.press('Enter')
  const question = await opening

  await question.getByText('Approve Features of “Guest Book”?').waitFor()
  await question.getByText('Quill is asking because of what you wrote in Talk.').waitFor()
  await question
    .getByRole('button', { name: 'Approve' })
    .click()
    .catch(() => {}) // The window may close before the click is over.
  // As a failed click is ignored above, this line is the proof that the approval went through.
  await conversation.getByText('Recorded your approval of stage 02.').waitFor()
  await picture(page, 'agentic-team-talk')

  await openReview('Compass')
  // Quill's notice stays after the approval, and the newer one stands before it. Exact equality
  // also rules out a second notice for either of them.
  expect(await waitingNotices(page)).toEqual(['Compass is waiting on you', 'Quill is waiting on you'])
  await mate('Compass').getByRole('button', { name: 'Open spec' }).click()
  await page.getByText('Started automatically after stage 02').waitFor()
  await page.getByRole('button', { name: 'Approve Build-plan.md' }).waitFor()
  await picture(page, 'teammate-plan')
  expect(await application.quit()).toBe(0)
})

test('work runs where it was given, stays stopped, and goes on where it is given again', async () => {
  const { application, programs, project, colleague } = await openBegunProject({
    approved: { premise: ['SPEC.md', '# Guest Book\n\nGuests leave a greeting.\n'] },
    next: ['features', 'phase_breakdown'],
    files: { 'README.md': '# Guest Book\n' },
    env: { PLOVIN_TEAM_WATCH: '1' },
  })
  const { page: ines } = application
  const rui = await colleague('rui@halden.example')
  // The list counts from 0, so index 1 is stage 02. The question goes to the service and doesn't
  // depend on what a window shows.
  const statusOfFeatures = async () => (await project.ask('GET', `/projects/${project.id}`)).stages[1].status

  // The turn never ends by itself, which leaves time to cancel it. It has to be planned before the
  // assignment starts the work.
  programs.planTurn(/stage 02 — Features/, [{ hang: true }])
  await ines.evaluate(async projectId => {
    const { agenticTeam, team } = window.plovin!
    const [presets, people] = await Promise.all([agenticTeam.presets(), team.overview()])
    if (!presets.ok || !people.ok) throw new Error('Nobody answers.')

    // Ines pairs with the teammates herself. That decides who is told later, even when the work
    // runs on Rui's computer.
    const pairedMemberId = people.data.members.find(member => member.isYou)!.id
    // The fields after the spread replace those of the preset. A label that no preset has would
    // spread nothing and leave the teammate without role or name.
    const presetFor = (role: string) => ({
      ...presets.data.find(({ label }) => label === role)!,
      tools: ['claude_code'],
      pairedMemberId,
    })
    await agenticTeam.create(presetFor('Orchestrator'))
    const quill = await agenticTeam.create(presetFor('Product lead'))
    if (!quill.ok) throw new Error(quill.error.message)
    // The outcome isn't looked at here; a refused assignment shows in the poll below, where the
    // turn would be missing.
    await agenticTeam.assign({ teammateId: quill.data.id, projectId, stageNumber: 2 })
  }, project.id)
  await expect.poll(() => programs.turns().length).toBe(1)

  await ines.getByRole('link', { name: 'Pipeline' }).first().click()
  await ines.getByRole('button', { name: 'Cancel run' }).first().click()
  await ines.getByRole('alertdialog').getByRole('button', { name: 'Cancel run' }).click()
  await expect.poll(statusOfFeatures).toBe('not_started')

  // That nothing happens can't be polled for, so the whole time has to pass before the checks mean
  // something.
  await new Promise(resolve => setTimeout(resolve, TWO_LOOKS_MS))
  expect(await statusOfFeatures()).toBe('not_started')
  // Her one turn is the cancelled one, and Rui's computer has not taken over the stopped work by
  // itself.
  expect([programs.turns(), rui.programs.turns()].map(({ length }) => length)).toEqual([1, 0])

  const { page: his } = rui.application
  await his.getByRole('link', { name: 'Agentic team' }).click()
  const quill = rosterEntry(his, 'Quill')
  // The stop was made on Ines's computer and is known on Rui's, together with the way to go on.
  await quill.getByText('Somebody stopped this stage. Assign it again to go on.').waitFor()
  await quill.getByRole('button', { name: /^Assign/ }).click()
  const assign = his.getByRole('dialog').getByRole('button', { name: 'Assign' })
  await assign.and(his.locator(':enabled')).click()

  await expect.poll(() => rui.programs.turns().length).toBe(1)
  // The notice reaches Ines as the paired person, though the turn ran at Rui's. His own inbox has
  // none, and her computer still counts one turn, as checked below.
  await expect.poll(() => waitingNotices(ines)).toEqual(['Quill is waiting on you'])
  await quill.getByText('Waiting on a human to review and approve.').waitFor()
  expect([await waitingNotices(his), programs.turns().length]).toEqual([[], 1])
  expect([await rui.application.quit(), await application.quit()]).toEqual([0, 0])
})

/** `fill` changes what the dialog begins with: an orchestrator called Atlas. */
async function addTeammate(page: Page, name: string, fill: (dialog: Locator) => Promise<void>) {
  await page.getByRole('button', { name: 'New teammate' }).click()
  const dialog = page.getByRole('dialog')
  // The dialog gets its first values after it has opened. Waiting for the name makes sure that
  // they are in place before the changes are made.
  await expect.poll(() => dialog.getByLabel('Name', { exact: true }).inputValue()).toBe('Atlas')
  await fill(dialog)
  await dialog.getByRole('button', { name: 'Create teammate' }).click()
  // The name is not entered anywhere here: it has to be the one that the dialog holds after the
  // changes, otherwise this wait fails.
  await page.getByText(`${name} joined the roster.`).waitFor()
}
