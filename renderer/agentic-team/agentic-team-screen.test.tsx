/*
 * Renders the whole application in a browser on top of a fake bridge, and uses the roster screen
 * as a person would. The beforeEach block answers the bridge's calls with a full example crew; a
 * test then replaces single answers, before rendering or between two clicks, and the screen takes
 * up the new one when it next reads. What is seen is checked by role and text, what was sent by
 * callsOf. The order of steps matters: an answer has to be in place before the click that leads to
 * its call.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../ui/kit/tokens.css'
import type { AgenticTeamOverview } from '../../main/team/records'
import { expectAccessible } from '../for-tests/accessibility'
import { answer, callsOf } from '../for-tests/fake-bridge'
import { card, me } from '../for-tests/people'
import { ok, openProjectScreen, refused } from '../for-tests/project-screen'
import { memberOf as joinedOf } from '../settings/for-tests'
import { CLINIC, FIELD_OPS, JONAS, TIDEWATCH, YOU } from '../team/common/for-tests'
import { exampleTeam } from '../team/messages/for-tests'
import { App } from '../ui/app/app'
import { router } from '../ui/app/router'
import { ATLAS, busy, COMPASS, crewOf, exampleCrew, FORGE, PRESETS, QUILL, workOf } from './for-tests'

const button = (name: string | RegExp) => page.getByRole('button', { name })
const mate = (name: string) => page.getByRole('region', { name: 'Roster' }).getByRole('listitem', { name })
/**
 * Exact, because a name given as a string otherwise also matches longer names that contain it.
 */
const column = (name: string) => page.getByRole('region', { name, exact: true })
/**
 * Locators look for their element when they are used, so these can be made once, before anything
 * is rendered.
 */
const dialog = page.getByRole('dialog')
const search = page.getByRole('searchbox', { name: 'Search teammates' })
/**
 * Read from the router at each call, as the address changes during a test.
 */
const address = () => router.state.location.pathname + router.state.location.search
/** The screen there is loaded when it is first opened. */
const expectPath = (path: string) => expect.poll(address).toBe(path)

/**
 * Changes just the answer. The screen shows the new crew after its next read of the overview, so
 * tests follow this with a render or a click that causes one.
 */
const show = (crew: AgenticTeamOverview) => answer({ 'agentic-team:overview': () => ok(crew) })

// Two of the four members must not be offered for pairing: Gone is inactive and Support is of the
// maintenance kind. The test that creates a teammate checks this.
beforeEach(() =>
  openProjectScreen('/agentic-team', {
    ...exampleTeam().answers,
    'agentic-team:overview': () => ok(exampleCrew()),
    'agentic-team:presets': () => ok(PRESETS),
    'agentic-team:thread': () => ok({ messages: [] }),
    'integrations:list': () => ok([]),
    'workspace:members': () =>
      ok([
        joinedOf(YOU.id, YOU.displayName),
        joinedOf(JONAS.id, JONAS.displayName),
        { ...joinedOf('mbr_gone', 'Gone'), isActive: false },
        { ...joinedOf('mbr_help', 'Support'), kind: 'maintenance' as const },
      ]),
  }),
)

test('says how each of them stands, and leads to what helps', async () => {
  await render(<App />)
  await expect.element(page.getByRole('group', { name: '2 waiting on a human' })).toBeVisible()
  // The patterns fix the order of the parts on a card and leave open what stands between them.
  await expect
    .element(mate('Quill'))
    .toHaveTextContent(/Waiting.*review and approve.*VASK.*Tidewatch.*Features/)
  await expect.element(mate('Atlas')).toHaveTextContent(/Idle.*Waiting for work.*—.*Ines Moreau/)
  await expect.element(mate('Compass')).toHaveTextContent(/Paused.*Unassigned/)
  await expect
    .element(column('Queued'))
    .toHaveTextContent(/Quill.*Field Ops · Premise.*Begins on Jonas’s computer/)
  await expectAccessible()

  answer({ 'agentic-team:nudge': () => ok(null), 'agentic-team:resume': () => ok(null) })
  // Counted before the clicks, since the number of reads so far doesn't matter. Nudge and resume
  // both end in follow(), so after 1 earlier read the count has to reach 3.
  const read = callsOf('agentic-team:overview').length
  await mate('Beacon').getByRole('button', { name: 'Nudge' }).click()
  // The name is the assignment's pairedWith. Without one, the notice would speak of whoever gave
  // the work.
  await expect.element(page.getByText('Nudged Jonas Weber.')).toBeVisible()
  await mate('Compass').getByRole('button', { name: 'Resume' }).click()
  await expect.poll(() => callsOf('agentic-team:resume')).toEqual([[COMPASS.id]])
  await expect.poll(() => callsOf('agentic-team:overview').length).toBe(read + 2)

  // This action has no case of its own in useActions: it falls through to openWork, which goes to
  // the stage of the assignment.
  await mate('Quill').getByRole('button', { name: 'Open spec' }).click()
  await expectPath('/pipeline/stage/2')
  await router.navigate('/agentic-team')
  await column('Working').getByRole('button', { name: 'Test the third phase' }).click()
  await expectPath('/pipeline/stage/12')
  // The path holds the stage number but no project, so the project that was opened has to be
  // checked separately.
  await expect.element(button(/Clinic Intake/).first()).toBeVisible()
})

test('is searched by what each of them is on, and why it waits', async () => {
  await render(<App />)
  // The space in front and the capitals must not matter to the search.
  await search.fill(' WAREHOUSE')
  await expect.element(mate('Beacon')).toBeVisible()
  await expect.element(mate('Quill')).not.toBeInTheDocument()
  // The column's heading, its count and its empty text run together, as text content has no
  // separators. The search thus empties the columns too, not just the roster.
  await expect.element(column('Working')).toHaveTextContent('Working0None')
  await search.fill('stage failed')
  await expect.element(column('Waiting on a human')).toHaveTextContent('Deploy v0.9')
  await search.fill('nobody ')
  // The message quotes the search as it was typed, with the space at its end.
  await expect.element(page.getByText('No teammates match “nobody ”.')).toBeVisible()
})

test('a link opens the conversation, and closing it gives the focus back', async () => {
  // Set before rendering, so that the conversation is opened by the address alone, without a
  // click.
  await router.navigate(`/agentic-team?talk=${QUILL.id}`)
  await render(<App />)
  const field = page.getByRole('textbox', { name: 'Message to Quill' })
  await expect.element(field).toBeVisible()
  await button('Talk with Iris').click()
  await expect.element(page.getByRole('textbox', { name: 'Message to Iris' })).toHaveFocus()
  await button('Close').click()
  await expect.element(button('Talk with Iris')).toHaveFocus()
  // Closing also takes the talk parameter out of the address; otherwise the link would still point
  // to the conversation.
  expect(address()).toBe('/agentic-team')
  // An id that no teammate has leaves the roster as it is and opens no conversation.
  await router.navigate('/agentic-team?talk=mate_gone')
  await expect.element(mate('Iris')).toBeVisible()
  await expect.element(button('Close')).not.toBeInTheDocument()
})

test('queued work says that nobody begins it, and how somebody will', async () => {
  const work = workOf(QUILL, TIDEWATCH, 2, 'Write the feature list')
  show(crewOf([busy(QUILL, work, 'assign')], [work]))
  // Stage 1 is running and stage 2, the queued one, hasn't started. The text "Begins after stage
  // 01" at the end of the test comes from this.
  answer({
    'pipeline:list-projects': () => ok([{ ...card('Tidewatch'), stageStatuses: ['running', 'not_started'] }]),
  })
  await render(<App />)
  await expect.element(column('Queued')).toHaveTextContent('the team has no orchestrator')
  await button('Add one').click()
  // The dialog opens with the missing role already chosen, not with an arbitrary preset.
  await expect.element(dialog.getByRole('radio', { name: 'Orchestrator' })).toBeChecked()
  // What the overview says once Atlas has been created. He joins paused, so the reason for the
  // standstill changes but the work still doesn't begin.
  show(crewOf([{ ...ATLAS, paused: true }, QUILL], [work]))
  answer({
    'agentic-team:create': () => ok(ATLAS),
    'agentic-team:resume': () => {
      // The crew changes inside the answer to resume, so the screen can't show Atlas at work
      // before resume was really called.
      show(crewOf([ATLAS, busy(QUILL, work, 'assign')], [work]))
      return ok(null)
    },
  })
  await button('Create teammate').click()
  await expect.element(page.getByText('Atlas joined the roster.')).toBeVisible()
  await expect.element(column('Queued')).toHaveTextContent('Nothing here begins while Atlas is paused.')
  await button('Resume Atlas').click()
  await expect.element(column('Queued')).toHaveTextContent('Begins after stage 01 on your computer')
  await expect.element(mate('Quill')).toHaveTextContent(/Idle.*Begins after stage 01 on your computer/)
})

// The note goes through three reasons, one after the other: no orchestrator, nobody who owns a
// stage, and then a team that is complete but has no stage under way. Each button in it leads to
// the remedy for the reason shown.
test('who has added teammates and sees nothing happen learns why, and what to do', async () => {
  const note = page.getByRole('note')
  show(crewOf([QUILL]))
  answer({ 'pipeline:list-projects': () => ok([card('Tidewatch')]) })
  await render(<App />)
  await expect.element(note).toHaveTextContent('the team has no orchestrator')
  show(crewOf([ATLAS]))
  // This answer also serves the second creation below. What the note says depends on the overview,
  // not on the teammate that create returns.
  answer({ 'agentic-team:create': () => ok(ATLAS) })
  await button('Add one').click()
  await button('Create teammate').click()
  await expect.element(note).toHaveTextContent('Nobody owns a stage yet')
  show(crewOf([ATLAS, QUILL], [workOf(QUILL, TIDEWATCH, 1, 'Write the spec', { status: 'done' })]))
  await button('Add who does the work').click()
  await button('Create teammate').click()
  await expect.element(note).toHaveTextContent('whoever owns the next one begins')
  // A search that matches no teammate must not hide the note.
  await search.fill('nobody')
  await expect.element(note).toBeVisible()
  await button('Assign a stage now').click()
  await expect.element(dialog).toHaveTextContent('Give a teammate a stage they own.')
})

test('without a project there is no work to give', async () => {
  show(crewOf([ATLAS, QUILL]))
  answer({ 'pipeline:list-projects': () => ok([]) })
  await render(<App />)
  await mate('Quill').getByRole('button', { name: 'Assign' }).click()
  await expect.element(dialog).toHaveTextContent('There is no project yet.')
  await button('Cancel').click()
  // The way to the projects is still offered after the dialog has been closed.
  await button('Go to Projects').click()
  await expectPath('/projects')
})

test('work is given to who owns the stage', async () => {
  // Without the features: what follows them has moved up.
  const short = {
    ...CLINIC,
    stages: CLINIC.stages.toSpliced(1, 1).map((stage, index) => ({ ...stage, number: index + 1 })),
  }
  // Projects are looked up by id in get-project, so a project that is listed here must also be one
  // of these three.
  const all = [TIDEWATCH, FIELD_OPS, short]
  answer({
    'pipeline:list-projects': () => ok(all.map(({ name }) => card(name))),
    'pipeline:get-project': id =>
      ok({ paused: false, stages: all.find(each => each.id === id)!.stages } as never),
    'agentic-team:assign': () => refused('Features has gone on meanwhile.'),
  })
  await render(<App />)
  await button('Assign work').click()
  const select = (name: string) => dialog.getByRole('combobox', { name })
  // Teammate and stage are proposed without a choice by the user: Quill, and the stage of hers
  // that is next in Tidewatch.
  await expect.element(select('Teammate')).toHaveDisplayValue('Quill · Product lead')
  await expect.element(select('Stage')).toHaveDisplayValue('02 · Features')
  // Compass is paused in the example crew and can't be picked.
  await expect.element(dialog.getByRole('option', { name: /Compass/ })).not.toBeInTheDocument()
  await expect.element(dialog).toHaveTextContent('The work runs on your computer.')
  await select('Teammate').selectOptions('Forge · Software engineer')
  // Work may be given ahead of its turn; the dialog then names the stage it has to wait for.
  await expect.element(dialog).toHaveTextContent('It begins after 05 · Phase breakdown.')
  await select('Teammate').selectOptions('Atlas · Orchestrator')
  // The orchestrator has no stage to be given, so neither the stage nor the button can be used.
  await expect.element(select('Stage')).toBeDisabled()
  await expect.element(button('Assign').last()).toBeDisabled()
  await select('Teammate').selectOptions('Quill · Product lead')
  await select('Project').selectOptions('Field Ops')
  await expect.element(dialog).toHaveTextContent('This stage is done')
  await select('Project').selectOptions(CLINIC.name)
  // In Tidewatch Quill was offered 02. Here another stage has moved up to that number and must not
  // be offered, so ownership can't go by the number alone. The anchors make sure that there is no
  // second option.
  await expect.element(select('Stage')).toHaveTextContent(/^01 · Premise \/ Need$/)
  await select('Project').selectOptions('Tidewatch')
  await expectAccessible()

  // A note of mere spaces counts as none: the request below has no title. Enter in the field sends
  // the form.
  await dialog.getByRole('textbox', { name: 'Note' }).fill('  ')
  await userEvent.keyboard('{Enter}')
  // After a refusal the dialog stays open with the choices made, so the second attempt only needs
  // a note.
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('Features has gone on meanwhile.')
  const sent = { teammateId: QUILL.id, projectId: TIDEWATCH.id, stageNumber: 2, status: 'queued' }
  expect(callsOf('agentic-team:assign')).toEqual([[sent]])
  answer({ 'agentic-team:assign': () => ok(workOf(QUILL, TIDEWATCH, 2, 'Features on Tidewatch')) })
  await dialog.getByRole('textbox', { name: 'Note' }).fill(' Cut it in half ')
  await dialog.getByRole('button', { name: 'Assign' }).click()
  await expect.element(page.getByText('Assigned “Features on Tidewatch”.')).toBeVisible()
  // The last call, because the refused one is in the list as well. The note arrives trimmed, as
  // the title.
  expect(callsOf('agentic-team:assign').at(-1)).toEqual([{ ...sent, title: 'Cut it in half' }])
})

test('what somebody has stopped is given again with one press', async () => {
  // The stopped work is in Field Ops, while Tidewatch comes first in the list of projects. The
  // dialog therefore has to start from the teammate's work and not from the first project.
  const work = workOf(QUILL, FIELD_OPS, 1, 'Write the spec', {
    status: 'waiting_on_human',
    waitingReason: 'Somebody stopped this stage. Assign it again to go on.',
  })
  show(crewOf([ATLAS, busy(QUILL, work, 'assign')], [work]))
  const stages = TIDEWATCH.stages.map(stage => ({ ...stage, status: 'not_started' }))
  answer({
    'pipeline:list-projects': () => ok([TIDEWATCH, FIELD_OPS].map(({ name }) => card(name))),
    'pipeline:get-project': () => ok({ paused: false, stages } as never),
    'agentic-team:assign': () => ok(work),
  })
  await render(<App />)
  await mate('Quill').getByRole('button', { name: 'Assign' }).click()
  // Nothing is chosen in between: project and stage must already be those of the stopped work.
  await dialog.getByRole('button', { name: 'Assign' }).click()
  await expect.element(page.getByText('Assigned “Write the spec”.')).toBeVisible()
  const { teammateId, projectId, stageNumber } = work
  expect(callsOf('agentic-team:assign')).toEqual([[{ teammateId, projectId, stageNumber, status: 'queued' }]])
})

test('a teammate is made from a preset, and then as the user wants it', async () => {
  show(crewOf([]))
  answer({ 'agentic-team:create': () => ok(FORGE) })
  await render(<App />)
  await expect.element(page.getByText('Waiting for the first teammate in Halden Works.')).toBeVisible()
  await expect.element(button('Assign work')).toHaveAttribute('title', 'Add a teammate first.')
  await button('Add teammate').click()
  const name = dialog.getByRole('textbox', { name: 'Name', exact: true })
  await expect.element(name).toHaveValue('Atlas')
  // Nothing was typed: there is nothing to ask.
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  await button('Add teammate').click()
  await name.fill('Hammer')
  await dialog.getByRole('radio', { name: 'Software engineer' }).click()
  // Picking another preset replaces the name, even one that was typed.
  await expect.element(name).toHaveValue('Forge')
  await name.fill(' Anvil ')
  await dialog.getByRole('textbox', { name: 'Skill name' }).fill('Naming ')
  // A skill with a name and no description counts as something typed, so Escape asks first and
  // Keep editing returns to the form.
  await userEvent.keyboard('{Escape}')
  await button('Keep editing').click()
  await dialog.getByRole('textbox', { name: 'When to use this skill' }).fill('For every name.')
  await button('Add skill').click()
  // Left in the fields without pressing Add skill. It must be sent all the same, after the skill
  // that was added.
  await dialog.getByRole('textbox', { name: 'Skill name' }).fill('Typed, not added')
  await dialog.getByRole('textbox', { name: 'When to use this skill' }).fill('Always.')
  const stage = (label: string) => dialog.getByRole('checkbox', { name: label })
  // The first click selects every stage and the second clears them, so nothing of the preset's own
  // choice is left. The two stages picked next, 10 before 02, are shown and sent in rising order.
  await stage('All stages').click()
  await stage('All stages').click()
  await stage('10 · Deploy to production').click()
  await stage('02').click()
  await expect.element(dialog).toHaveTextContent('02 · 10')
  await button('Remove GitHub').click()
  await button('Add tool').click()
  const tools = dialog.getByRole('combobox', { name: 'Pick a tool' })
  await expect.poll(() => tools.getByRole('option').elements()).toHaveLength(13)
  await tools.selectOptions('Claude Code')
  const pair = dialog.getByRole('combobox', { name: 'Pair with' })
  // Unassigned and the two active members remain; Gone and Support from the beforeEach block are
  // left out.
  expect(
    pair
      .getByRole('option')
      .elements()
      .map(each => each.textContent),
  ).toEqual(['Unassigned', 'Ines Moreau', 'Jonas Weber'])
  await pair.selectOptions('Jonas Weber')
  await expectAccessible()
  await button('Create teammate').click()
  // The notice takes the name from the answer, which is Forge, although Anvil was sent.
  await expect.element(page.getByText('Forge joined the roster.')).toBeVisible()
  // The third preset is the one picked above. Its role title, prompt and skills go along
  // unchanged, with the user's skills behind them.
  const { preset, roleTitle, prompt, skills } = PRESETS[2]!
  expect(callsOf('agentic-team:create')).toEqual([
    [
      {
        preset,
        roleTitle,
        prompt,
        name: 'Anvil',
        owns: [2, 10],
        tools: ['claude_code'],
        skills: [
          ...skills,
          { name: 'Naming', body: 'For every name.' },
          { name: 'Typed, not added', body: 'Always.' },
        ],
        pairedMemberId: JONAS.id,
      },
    ],
  ])
})

test('a reviewer sees it all and changes nothing', async () => {
  const { permissions, ...more } = me()
  // Turns off each permission but canComment, whatever the list of permissions holds. That one is
  // enough for a nudge, while assigning and resuming need more.
  const none = Object.fromEntries(Object.keys(permissions).map(key => [key, key === 'canComment']))
  answer({
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...more, permissions: none as unknown as typeof permissions } }),
  })
  await render(<App />)
  await expect.element(mate('Forge').getByRole('button', { name: 'Assign' })).toBeDisabled()
  await expect.element(mate('Compass').getByRole('button', { name: 'Resume' })).toBeDisabled()
  await expect.element(mate('Beacon').getByRole('button', { name: 'Nudge' })).toBeEnabled()
  await expect.element(button('New teammate')).toHaveAttribute('title', 'Only admins add AI teammates.')
  await expect
    .element(button('Assign work'))
    .toHaveAttribute('title', 'Product builders and admins assign work.')
})

test('a service without AI teammates says so, and what was shown stays when it is away', async () => {
  // The error code decides what is shown: this one replaces the screen with an explanation, while
  // network_error further down leaves the roster in place.
  answer({ 'agentic-team:overview': () => refused('Update the API.', 'agentic_team_unsupported') })
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: 'Agentic team isn’t available yet' })).toBeVisible()
  show(crewOf([COMPASS]))
  await button('Try again').click()
  await expect.element(page.getByRole('group', { name: '1 teammate' })).toBeVisible()
  answer({ 'agentic-team:overview': () => refused('It is away.', 'network_error') })
  // Pressing Resume makes the screen read the overview again, and that read now fails. Compass
  // still shows as paused, from the last overview that arrived.
  await button('Resume').click()
  await expect.element(page.getByTitle('It is away.')).toHaveTextContent('Couldn’t refresh — retrying')
  await expect.element(mate('Compass')).toHaveTextContent('Paused')
})

test('an admin changes a teammate, and removes it once they have confirmed', async () => {
  // The overview isn't changed along with these, so the card is still called Quill after the
  // saving, and the second half of the test can find it by that name.
  answer({
    'agentic-team:update': () => ok({ ...QUILL, name: 'Nib' }),
    'agentic-team:remove': () => ok(null),
  })
  await render(<App />)
  await mate('Quill').getByRole('button', { name: 'Change Quill' }).click()
  await dialog.getByRole('textbox', { name: 'Name', exact: true }).fill('Nib')
  await dialog.getByRole('button', { name: 'Save changes' }).click()
  await expect.element(page.getByText('Saved Nib.')).toBeVisible()
  const [id, change] = callsOf('agentic-team:update')[0]!
  // The fields that weren't touched are sent too. A partial match, as the change may hold more
  // than these three.
  expect([id, change]).toMatchObject([
    QUILL.id,
    { name: 'Nib', roleTitle: QUILL.roleTitle, owns: QUILL.owns },
  ])

  await mate('Quill').getByRole('button', { name: 'Change Quill' }).click()
  // Exact, since names such as "Remove GitHub" contain the word as well.
  await dialog.getByRole('button', { name: 'Remove', exact: true }).click()
  // The question has the role alertdialog, which the dialog locator doesn't match, so the two
  // Remove buttons can't be confused.
  const asked = page.getByRole('alertdialog')
  await expect.element(asked).toHaveTextContent('Remove Quill?')
  await asked.getByRole('button', { name: 'Remove' }).click()
  await expect.element(page.getByText('Quill left the roster.')).toBeVisible()
  expect(callsOf('agentic-team:remove')).toEqual([[QUILL.id]])
})
