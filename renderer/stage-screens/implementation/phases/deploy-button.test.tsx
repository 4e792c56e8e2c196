/*
 * Runs the whole app in a browser against a fake bridge and checks the deploy buttons that lie
 * over the tabs of merged phases. Before each test the project screen opens with answers for the
 * project, the approved stage, its log and the state of test deployments. The tests then swap
 * single answers, push an event or read back the calls that were made. The last test swaps its
 * answers before it renders, since they decide what the first draw contains; the others change
 * things with the app on screen.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { PhaseDeploy } from '../../../../main/stages/test-deploy/records'
import { projectOf, stagesOf } from '../../../projects/pipeline/testing'
import { expectAccessible } from '../../../testing/accessibility'
import { answer, callsOf, push } from '../../../testing/fake-bridge'
import { me } from '../../../testing/people'
import { ok, openProjectScreen, refused } from '../../../testing/project-screen'
import { App } from '../../../ui/app/app'
import { router } from '../../../ui/app/router'
import { preview, unset } from '../../test-deploy/testing'
import { approved } from '../testing'

const stages = stagesOf(['done', 'done', 'done', 'done', 'done', 'done'])
const button = (name: string) => page.getByRole('button', { name, exact: true })
const inPhase = (name: string) => page.getByRole('group', { name }).getByRole('button')
/**
 * Numbers the phases by position: deploysOf('live', 'replaced') gives phase 1 version 9c3e070 with
 * an address, and phase 2 version 9c3e071 with null for it.
 */
const deploysOf = (...states: PhaseDeploy['state'][]): PhaseDeploy[] =>
  states.map((state, index) => ({
    ...{ phase: index + 1, deploymentId: `dep_${index}`, version: `9c3e07${index}`, state, at: '' },
    url: state === 'live' ? 'https://tidewatch-test.halden.example' : null,
  }))
const open = async () => {
  await render(<App />)
  await expect.element(page.getByRole('tab', { name: /Phase 1/ })).toBeVisible()
}

beforeEach(() =>
  openProjectScreen('/pipeline/stage/6', {
    'pipeline:get-project': () => ok(projectOf(stages)),
    'pipeline:stage06-state': () => ok(approved),
    'pipeline:stage06-task-log': () => ok([]),
    'stage08:state': () => ok({ ...preview, phaseDeploys: deploysOf('live', 'replaced') }),
  }),
)

test('a merged phase is deployed from its tab, and followed where that happens', async () => {
  await open()
  await expect.element(inPhase('Phase 1 · Tide table')).toHaveAccessibleName('Live in test (9c3e070)')
  await expectAccessible()
  answer({ 'stage08:deploy-phase': () => refused('Phase 2 isn’t merged.', 'invalid_state') })
  await inPhase('Phase 2 · Storm alarm').click()
  await expect.element(page.getByText('Couldn’t deploy to test: Phase 2 isn’t merged.')).toBeVisible()
  await button('Dismiss').click()
  await expect.element(page.getByText(/^Couldn’t deploy/)).not.toBeInTheDocument()

  // The code of the refusal decides what follows: 'invalid_state' above stayed on this screen as
  // an error, while 'setup_required' leads to the stage that asks for the setup.
  answer({
    'stage08:state': () => ok(unset),
    'stage08:deploy-phase': () => refused('Set up the test environment first.', 'setup_required'),
  })
  await inPhase('Phase 2 · Storm alarm').click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/8')
  expect(callsOf('stage08:deploy-phase')).toEqual(Array(2).fill(['prj_tidewatch', 2]))
})

test('one phase at a time is deployed', async () => {
  await open()
  push('stage08:event', {
    ...preview,
    working: { since: '', activity: 'Building the image…', step: 'build_image' },
    phaseDeploys: deploysOf('running', 'failed'),
  })
  // Both stay enabled during the deployment because they only open the stage. The plain “Deploy to
  // test” would start another one, so it is held back.
  await expect.element(button('Deploying… (9c3e070)')).toBeEnabled()
  await expect.element(button('Deploy failed (9c3e071)')).toBeEnabled()
  await expect.element(button('Deploy to test')).toBeDisabled()
  await button('Deploy failed (9c3e071)').click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/8')
})

test.each<[string, Parameters<typeof answer>[0]]>([
  [
    'the project deploys nowhere for a test',
    { 'pipeline:get-project': () => ok(projectOf(stages.slice(0, 7))) },
  ],
  [
    'the member may not deploy',
    {
      'workspace:resolve': () => {
        const reader = me()
        const permissions = { ...reader.permissions, canDeploy: false }
        return ok({ status: 'ready', me: { ...reader, permissions } })
      },
    },
  ],
])('there is no such button where %s', async (_, answers) => {
  answer(answers)
  await open()
  // The groups are the fieldsets of DeployButton. Without controls none is drawn, and the state of
  // deployments isn’t even asked for.
  expect(page.getByRole('group', { name: /^Phase/ }).elements()).toEqual([])
  expect(callsOf('stage08:state')).toEqual([])
})
