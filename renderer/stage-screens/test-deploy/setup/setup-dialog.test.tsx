/*
 * Drives the setup dialog in a browser against a fake bridge, for the test host, Vercel and GitHub
 * Actions. The helper open sets the answers for loading and saving, then renders the dialog inside
 * a router. From there, push plays an event that brings newer facts or a newer saved setup, and
 * answer changes how the next save ends. The outcome is read from the fields on screen and from
 * the input of the last save.
 */
import { useState } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { DeployFacts, Stage08View } from '../../../../main/stages/test-deploy/records'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf, push, resetBridge } from '../../../for-tests/fake-bridge'
import { ok, refused } from '../../../for-tests/project-screen'
import { isShown } from '../../common'
import { stageOf } from '../../for-tests'
import { FACTS, SETUP, view08 } from '../for-tests'
import { useStage08 } from '../use-stage08'
import { SetupDialog } from './setup-dialog'

const onClose = vi.fn()

/** Opens the dialog anew each time that it closes, and shows the address that it leads to. */
function ReopeningDialog() {
  // Serves as the dialog's key, so each closing mounts a new dialog with no state of the old one.
  // What a reopened dialog still shows must have been kept outside of it.
  const [openings, setOpenings] = useState(1)
  const handle = useStage08('prj_tidewatch')
  const { pathname, search } = useLocation()
  // The address is printed as text, so that a test can see where a link has led.
  return (
    <>
      <output>{pathname + search}</output>
      {isShown(handle) && (
        <SetupDialog
          key={openings}
          handle={handle}
          onClose={() => {
            onClose()
            setOpenings(openings + 1)
          }}
        />
      )}
    </>
  )
}

/**
 * The answers have to be there before the dialog renders, since it shows nothing until its state
 * has arrived. A save answers with the same state, so what was saved doesn't come back into the
 * form.
 */
const open = async (state: Stage08View) => {
  answer({ 'stage08:state': () => ok(state), 'stage08:save-setup': () => ok(state) })
  await render(
    <MemoryRouter>
      <ReopeningDialog />
    </MemoryRouter>,
  )
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Finds a field by its exact accessible name, so these tests also fail when a field loses its
 * label.
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/** The input that was saved last. */
const savedInput = () => callsOf('stage08:save-setup').at(-1)?.[1]

beforeEach(() => {
  localStorage.clear()
  onClose.mockClear()
  resetBridge()
})

/**
 * Seven variables under a comment line. The keys stand in the order of the text, which the tests
 * rely on when they compare lists.
 */
const envExample: NonNullable<DeployFacts['envExample']> = {
  file: '.env.example',
  text: '# Tides\nTIDES_KEY=yours\nDATABASE_URL=postgres://localhost\nA=1\nB=2\nC=3\nD=4\nE=5',
  keys: ['TIDES_KEY', 'DATABASE_URL', 'A', 'B', 'C', 'D', 'E'],
}
/**
 * One service is built and one comes from an image, which is enough for a first setup to choose
 * the compose stack.
 */
const compose: DeployFacts['compose'] = {
  file: 'compose.yaml',
  suggested: 'web',
  error: null,
  services: [
    { name: 'web', image: null, build: true, ports: [8080] },
    { name: 'db', image: 'postgres:17', build: false, ports: [5432] },
  ],
}

test('the form follows what is found out until something is typed, and keeps that when it is refused', async () => {
  // Cloudflare starts out as not connected, so that a later event can be recognized by the text
  // that changes with it.
  const state = view08({ config: null, facts: { ...FACTS, cloudflare: false } })
  await open(state)
  await expect.element(field('Test address')).toHaveFocus()

  // Nothing has been typed yet, so the compose file that is found now decides: web is built from
  // the repository, the stack gets chosen, and web's 8080 becomes the first container port.
  push('stage08:event', { ...state, facts: { ...state.facts, compose, envExample } })
  await expect.element(page.getByRole('radio', { name: 'web, built from the repository' })).toBeChecked()
  await expect.element(field('Container port 1')).toHaveValue('8080')
  await expectAccessible()

  await field('Container variables').fill('TIDES_KEY=s3cret')
  // This event takes the example of the variables away again and connects Cloudflare.
  push('stage08:event', { ...state, facts: { ...FACTS, compose } })
  // Waits until the event has arrived. Without this, the next check could pass on the screen from
  // before it.
  await expect.element(page.getByText('Creates or updates the DNS record')).toBeVisible()
  await expect.element(field('Container variables')).toHaveValue('TIDES_KEY=s3cret')

  // A refused save must leave the dialog open with everything typed, the variables included, since
  // they can't be read back from anywhere else.
  answer({ 'stage08:save-setup': () => refused('Wait for the deployment to finish.', 'busy') })
  await field('Test address').fill('shop.halden.example')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Wait for the deployment to finish.')
  await expect.element(field('Container variables')).toHaveValue('TIDES_KEY=s3cret')
  expect(onClose).not.toHaveBeenCalled()

  answer({ 'stage08:save-setup': () => ok(view08()) })
  // The focus is still in the address field, so Enter sends the form once more.
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  // No variables were stored before, so the typed ones are the whole set and aren't merged.
  expect(savedInput()).toMatchObject({
    hostname: 'shop.halden.example',
    env: 'TIDES_KEY=s3cret',
    envMerge: false,
  })
  // The typed secret must not reach storage that outlives the window's memory.
  expect(JSON.stringify([localStorage, sessionStorage])).not.toContain('s3cret')
})

// The order of the text fields is checked by the first and the last of them. The missing
// Dockerfile is reported because the state has a checkout in which to look.
test('one container is asked for from its address to its variables', async () => {
  await open(view08({ config: null, facts: { ...FACTS, dockerfile: null } }))
  await expect.element(page.getByText(/^No Dockerfile found/)).toBeVisible()
  const fields = page.getByRole('textbox')
  await expect.element(fields.first()).toHaveAccessibleName('Test address')
  await expect.element(fields.last()).toHaveAccessibleName('Container variables')
})

test('the ports are typed in rows, of which the first stays', async () => {
  await open(view08())
  // Whatever isn't a digit is dropped, so "80a80 9" becomes "80809".
  await field('Container port 1').fill('80a80 9')
  await expect.element(field('Container port 1')).toHaveValue('80809')
  // Starts at 1 because one row is there already. Nine clicks make ten rows, which is the limit.
  for (let rows = 1; rows < 10; rows++) await button('Add port').click()
  await expect.element(field('Container port 10')).toHaveFocus()
  await expect.element(button('Add port')).toBeDisabled()
  // Ten removals for ten rows: the next row moves up to be the first each time, and the last click
  // empties the only row left instead of removing it.
  for (let rows = 10; rows > 0; rows--) await button('Remove port 1').click()
  await expect.element(field('Container port 1')).toHaveValue('')
  await expect.element(field('Container port 2')).not.toBeInTheDocument()
  // The first container port is required, so the blank row can't be saved.
  await expect.element(button('Save')).toBeDisabled()
})

test('variables that are set stay, are added to, or are replaced', async () => {
  // One of the example's seven variables is set, which leaves six to offer.
  await open(view08({ facts: { ...FACTS, envExample }, config: { ...SETUP, envKeys: ['A'] } }))
  const variables = field('Container variables')
  await expect.element(variables).toHaveValue('A')
  await expect
    .element(page.getByText(/also lists 6 variables that aren’t set: TIDES_KEY, DATABASE_URL, B, C, D, E /))
    .toBeVisible()
  // Fills in just the missing six with the example's values. A isn't among them, so its stored
  // value isn't overwritten, and merging keeps it.
  await button('Add them').click()
  await expect
    .element(variables)
    .toHaveValue('TIDES_KEY=yours\nDATABASE_URL=postgres://localhost\nB=2\nC=3\nD=4\nE=5')
  await button('Save').click()
  await expect.poll(savedInput).toMatchObject({ envMerge: true })

  await button('Replace').click()
  await expect.element(page.getByText(/^Prefilled from .env.example/)).toBeVisible()
  // An empty text while replacing means that all variables go, hence an empty env without a merge.
  await variables.fill('')
  await button('Save').click()
  await expect.poll(savedInput).toMatchObject({ env: '', envMerge: false })
  // Going back to the current ones ends the edit, so the next input has no env at all and the
  // stored variables stay.
  await button('Replace').click()
  await button('Keep the current ones').click()
  await button('Save').click()
  await expect.poll(savedInput).not.toHaveProperty('env')
})

// Edits are kept by field: the typed paths win over the newly saved ones, while the untouched
// ports take the values of the event.
test('what an agent saves meanwhile stays, whatever else is typed', async () => {
  const state = view08()
  await open(state)
  await field('Smoke test paths').fill('/login')
  const ports = [{ container: 8080, host: 80 }]
  push('stage08:event', { ...state, config: { ...SETUP, containerPort: 8080, ports, smokePaths: ['/old'] } })
  // Shows that the event has arrived before Save is clicked. Otherwise the old port could be
  // saved.
  await expect.element(field('Container port 1')).toHaveValue('8080')
  await button('Save').click()
  await expect.poll(savedInput).toMatchObject({
    containerPort: 8080,
    ports: [{ container: '8080', host: '80' }],
    smokePaths: ['/login'],
  })
})

// An empty list of stored variables isn't the same as no setup: the example is offered but not
// filled in.
test('whoever has removed all variables doesn’t get the example’s by saving something else', async () => {
  await open(view08({ facts: { ...FACTS, envExample }, config: { ...SETUP, envKeys: [] } }))
  await expect.element(field('Container variables')).toHaveValue('')
  await button('Save').click()
  // Merging an empty text adds nothing and removes nothing.
  await expect.poll(savedInput).toMatchObject({ env: '', envMerge: true })
  await button('Add them').click()
  // The comment line of the example is left out, and the seven variables follow as they are.
  await expect.element(field('Container variables')).toHaveValue(envExample.text.replace('# Tides\n', ''))
})

test('a missing tool is set up where tools are', async () => {
  await open(view08({ facts: { ...FACTS, host: null } }))
  // A setup can be saved before its host is connected, because Save depends on the form's own
  // fields.
  await expect.element(button('Save')).toBeEnabled()
  await button('Open Integrations').click()
  expect(onClose).toHaveBeenCalledOnce()
  await expect.element(page.getByText('/integrations?tool=docker')).toBeInTheDocument()
})

// Leaving through the link keeps the edits in memory for this project, and Cancel gives them up.
test('what was typed is there again after the way to Integrations, until it is given up', async () => {
  await open(view08({ config: null, facts: { ...FACTS, host: null } }))
  await field('Test address').fill('shop.example.com')
  await field('Container variables').fill('KEY=secret')
  await button('Open Integrations').click()
  // This is a newly mounted dialog, so both values come from the setup that was left, not from the
  // state of a component.
  await expect.element(field('Test address')).toHaveValue('shop.example.com')
  await expect.element(field('Container variables')).toHaveValue('KEY=secret')
  expect(JSON.stringify(localStorage)).not.toContain('secret')

  await button('Cancel').click()
  // With the edits forgotten, a first setup begins with the suggested address again.
  await expect.element(field('Test address')).toHaveValue(FACTS.suggestedHostname)
})

// ── Through somebody else’s service ──────────────────────────────────────────────────────────────────────────────

const vercel: NonNullable<DeployFacts['vercel']> = {
  authorized: true,
  teams: null,
  error: null,
  suggestedProject: 'tidewatch',
}
const haldenTeam = { id: 'team_1', slug: 'halden', name: 'Halden Works' }
/**
 * Changes are laid over an authorized account whose teams are not yet known. Without a config, it
 * is a first setup.
 */
const onVercel = (more: Partial<typeof vercel>, config: Stage08View['config'] = null) =>
  view08({
    stage: stageOf(8, { tools: ['vercel'] }),
    config,
    facts: { ...FACTS, vercel: { ...vercel, ...more } },
  })

// Each row has the facts, the text shown in place of a choice, and the team saved. A single team
// replaces the stored one, an empty list clears it, and a failed reading keeps "team_old", since
// nothing says that it is wrong.
test.each<[string, Partial<typeof vercel>, shown: string, team: string | null]>([
  ['the only one', { teams: [haldenTeam] }, 'Halden Works (halden)', 'team_1'],
  ['none', { teams: [] }, 'Personal account', null],
  ['unknown', { error: 'It took too long.' }, 'Read when it deploys', 'team_old'],
])('on Vercel, the team isn’t asked for when it is %s', async (_, facts, shownTeam, vercelTeam) => {
  await open(onVercel(facts, { ...SETUP, vercelTeam: 'team_old' }))
  await expect.element(field('Vercel team')).toHaveValue(shownTeam)
  await field('Vercel project').fill(' Tides ')
  // Paths may be divided by commas or blanks, and "health" is saved without a slash being added.
  await field('Smoke test paths').fill('health, /login')
  await button('Save').click()
  // Compares the whole input, so a field that belongs to the test host alone would fail here.
  await expect.poll(savedInput).toEqual({
    hostname: SETUP.hostname,
    smokePaths: ['health', '/login'],
    vercelTeam,
    vercelProject: 'Tides',
  })
})

test('on Vercel, a team is chosen among several once it is authorized', async () => {
  // Without the authorization there is no team to show, and the setup can't be saved.
  await open(onVercel({ authorized: false }))
  await expect.element(field('Vercel team')).toHaveValue('—')
  await expect.element(button('Save')).toBeDisabled()
  // The event authorizes it and brings two teams. Neither is chosen for the user, so Save waits
  // for the choice.
  push('stage08:event', onVercel({ teams: [haldenTeam, { id: 'team_2', slug: 'ines', name: 'Ines' }] }))
  const team = page.getByRole('combobox', { name: 'Vercel team' })
  await expect.element(team).toHaveValue('')
  await expect.element(button('Save')).toBeDisabled()
  await expectAccessible()
  await team.selectOptions('team_2')
  await button('Save').click()
  // The suggested project isn't saved in the user's name: an untouched field gives null. The
  // address stays empty as well, as it is optional here.
  await expect.poll(savedInput).toMatchObject({ hostname: '', vercelTeam: 'team_2', vercelProject: null })
})

test('with GitHub Actions, the workflow is picked from those that there are, or typed', async () => {
  const githubActions: NonNullable<DeployFacts['githubActions']> = {
    authorized: true,
    repository: null,
    workflows: [],
    error: null,
    suggested: null,
  }
  // A saved workflow that isn't in the list used further down, to follow what becomes of it.
  const config = { ...SETUP, githubActionsWorkflow: 'gone.yml' }
  // The stage lists Vercel too, and yet the dialog for GitHub Actions is the one that opens.
  const viewWith = (more: Partial<typeof githubActions>) =>
    view08({
      stage: stageOf(8, { tools: ['vercel', 'github_actions', 'cloudflare'] }),
      config,
      facts: { ...FACTS, githubActions: { ...githubActions, ...more } },
    })
  await open(viewWith({}))
  await expect.element(page.getByText(/^This project needs a GitHub repository/)).toBeVisible()
  // Being authorized isn't enough, as there is no repository whose workflow could run.
  await expect.element(button('Save')).toBeDisabled()

  // The list couldn't be read, so the workflow is a text field and keeps the saved name.
  push('stage08:event', viewWith({ repository: 'halden/tidewatch', error: 'Rate limit reached.' }))
  await expect.element(page.getByText('Couldn’t list workflows: Rate limit reached.')).toBeVisible()
  await expect.element(field('Workflow')).toHaveValue('gone.yml')

  const file = 'deploy.yml'
  const workflows = [{ id: 1, name: 'Deploy', path: `.github/workflows/${file}`, file }]
  // With a list, the field becomes a select. "gone.yml" isn't in it, so the blank option is shown,
  // and the suggestion doesn't replace the saved name by itself.
  push('stage08:event', viewWith({ repository: 'halden/tidewatch', workflows, suggested: file }))
  const workflow = page.getByRole('combobox', { name: 'Workflow' })
  await expect.element(workflow).toHaveValue('')
  await workflow.selectOptions('Deploy (deploy.yml)')
  await button('Save').click()
  const { hostname, smokePaths } = SETUP
  // The file's name is saved, not its path or the title of the workflow.
  await expect.poll(savedInput).toEqual({ hostname, smokePaths, githubActionsWorkflow: file })
})
