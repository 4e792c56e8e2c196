import { beforeEach, describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../kit/tokens.css'
import type { UpdateSnapshot } from '../../../main/updates/records'
import { answer, callsOf, push, resetBridge } from '../../for-tests/fake-bridge'
import { card, me, SIGNED_IN } from '../../for-tests/people'
import { App } from '../app/app'
import { router } from '../app/router'
import { stageAccess } from '../session/stage-access'
import { offlineTime } from './notices/connectivity-banner'
import { screenKey } from './screen-entry'
import { healthTexts } from './sidebar/tool-health'
import { presenceFor } from './workers/presence'
import { publicStatus } from './workers/public-status'

const button = (name: string | RegExp) => page.getByRole('button', { name })
/** The screen there may have to be loaded first. */
const arrival = (path: string) => expect.poll(() => router.state.location.pathname).toBe(path)

describe('the frame', () => {
  beforeEach(async () => {
    localStorage.clear()
    await router.navigate('/')
    resetBridge({
      'auth:bootstrap': () => SIGNED_IN,
      'workspace:resolve': () => ({ ok: true, data: { status: 'ready', me: me() } }),
      'pipeline:list-projects': () => ({ ok: true, data: [card('Tidewatch'), card('Clinic Intake')] }),
    })
  })

  test('a project is picked with the keyboard alone, and its entries open', async () => {
    await render(<App />)
    const runs = page.getByRole('link', { name: 'Runs' })
    await expect.element(runs).toHaveAttribute('aria-disabled', 'true')
    // A press on a closed entry leads to what opens it.
    await page.getByText('Artifacts', { exact: true }).click()
    await expect.element(button(/^Tidewatch/)).toBeVisible()
    await userEvent.keyboard('{Tab}{Tab}')
    await expect.element(button(/^Clinic Intake/)).toHaveFocus()
    await userEvent.keyboard('{Enter}')
    await arrival('/pipeline')
    await expect.element(runs).toHaveAttribute('href', '#/runs?project=prj_clinic-intake')
    await expect.element(button('Project Clinic Intake')).toHaveFocus()
  })

  test('one of many projects is found by its name, or with the arrow keys', async () => {
    const many = Array.from({ length: 90 }, (_, at) => card(`Project ${at + 1}`))
    answer({ 'pipeline:list-projects': () => ({ ok: true, data: many }) })
    await render(<App />)
    await button('Project Select a project…').click()
    await expect.element(page.getByRole('dialog').getByRole('searchbox')).toHaveFocus()
    await userEvent.keyboard('{ArrowDown}{ArrowDown}')
    await expect.element(button(/^Project 2 /)).toHaveFocus()
    await userEvent.keyboard('{ArrowUp}{ArrowUp}')
    await expect.element(button(/^Project 90 /)).toHaveFocus()
    await userEvent.keyboard('{Escape}{Enter}77{Enter}')
    await arrival('/pipeline')
    await expect.element(button('Project Project 77')).toHaveFocus()
  })

  test('the sidebar stays folded over a restart', async () => {
    const first = await render(<App />)
    await button('Collapse sidebar').click()
    await first.unmount()
    await render(<App />)
    await expect.element(button('Expand sidebar')).toHaveAttribute('aria-expanded', 'false')
    await expect.element(page.getByRole('link', { name: 'Templates' })).toBeVisible()
    await button('Expand sidebar').click()
    expect(localStorage.getItem('plovin:sidebar-collapsed')).toBeNull()
  })

  test('a lost connection is told, and for how long it was gone', async () => {
    await render(<App />)
    await expect.element(page.getByRole('heading', { name: 'Projects' })).toBeVisible()
    const since = Date.now() - 65_000
    push('connectivity:changed', { online: false, since, nextCheckAt: since + 80_000, checking: false })
    await expect.element(page.getByText(/^Offline 01:0\d · retry in 1\ds$/)).toBeVisible()
    await expect.element(page.getByText('No internet connection.')).toBeVisible()
    const server = { online: false, silentServer: 'plovin.halden.example', since }
    push('connectivity:changed', { ...server, nextCheckAt: since + 80_000, checking: false })
    await expect.element(page.getByText('plovin.halden.example doesn’t answer.')).toBeVisible()
    await button('Retry now').click()
    expect(callsOf('connectivity:check')).toHaveLength(1)
    push('connectivity:changed', { online: true, since: since + 65_000, nextCheckAt: null, checking: false })
    await expect.element(page.getByText('You were offline for 1m 5s.')).toBeVisible()
    await button('Dismiss').click()
    await expect.element(page.getByText('Connection restored.')).not.toBeInTheDocument()
  })

  test('who says “Later” while an update is checked isn’t restarted', async () => {
    const update = {
      enabled: true,
      canInstall: true,
      currentVersion: '1.4.0',
      check: { error: null },
      available: {
        version: '1.5.0',
        currentVersion: '1.4.0',
        mandatory: false,
        artifact: { size: null },
        notes: { title: 'Calmer mornings', summary: 'Stages start twice as fast.', url: null },
      },
      download: { status: 'idle' },
      apply: { status: 'idle' },
    } as UpdateSnapshot
    let downloaded = () => {}
    answer({
      'updates:download': () =>
        new Promise(resolve => {
          downloaded = () => resolve({ ok: true, data: { status: 'ready', version: '1.5.0' } })
        }),
    })
    await render(<App />)
    await button(/^Account/).click()
    push('updates:changed', update)
    await page.getByRole('menuitem', { name: 'Install 1.5.0' }).click()
    await expect.element(page.getByText('Stages start twice as fast.')).toBeVisible()
    await button('Install and restart').click()
    push('updates:changed', {
      ...update,
      download: { status: 'verifying', version: '1.5.0', receivedBytes: 1 },
    })
    await button('Later').click()
    downloaded()
    await new Promise(resolve => setTimeout(resolve, 50))
    expect(callsOf('updates:download')).toHaveLength(1)
    expect(callsOf('updates:install')).toEqual([])

    // An installer that is there isn't an update that went well.
    const error = {
      code: 'unavailable',
      message: 'The folder is read-only.',
      retryable: false,
      at: '2026-03-05',
    }
    push('updates:changed', {
      ...update,
      download: { status: 'ready', version: '1.5.0' },
      apply: { status: 'failed', version: '1.5.0', error },
    })
    await expect.element(page.getByText('Couldn’t install 1.5.0')).toBeVisible()
    expect(page.getByRole('progressbar').elements()).toEqual([])
    await button('Later').click()

    // It is told also when the server has nothing to offer any more.
    const message = '1.5.0 didn’t start on this computer, so 1.4.0 is back.'
    const apply = {
      status: 'failed',
      version: '1.5.0',
      error: { ...error, message, at: '2026-03-06' },
    } as const
    const { check } = update
    push('updates:changed', { ...update, available: null, apply, check: { ...check, status: 'checking' } })
    await new Promise(resolve => setTimeout(resolve, 50))
    expect(page.getByRole('dialog').elements()).toEqual([])
    push('updates:changed', { ...update, available: null, apply, check: { ...check, status: 'up-to-date' } })
    await expect.element(page.getByText(message)).toBeVisible()
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click()
    await expect.element(page.getByText(message)).not.toBeInTheDocument()
    push('updates:changed', { ...update, enabled: false })
  })

  test('a press on a notice opens its stage, with the project', async () => {
    await render(<App />)
    await expect.element(page.getByRole('heading', { name: 'Projects' })).toBeVisible()
    push('notifications:open-stage', { projectId: 'prj_tidewatch', stageNumber: 3 })
    await arrival('/pipeline/stage/3')
    await expect.element(button('Project Tidewatch')).toBeVisible()
    await expect
      .poll(() => callsOf('team:presence').at(-1))
      .toEqual([{ projectId: 'prj_tidewatch', stageNumber: 3, activity: 'Getting the stage ready' }])
  })
})

test.each([
  ['/', 'home'],
  ['/pipeline', 'pipeline'],
  ['/pipeline/stage/4', 'stage:4'],
  ['/team', 'team'],
  ['/team/messages/cnv_1', 'team-messages'],
  ['/settings/secrets', 'settings'],
])('%s is the screen %s', (route, key) => expect(screenKey(route)).toBe(key))

test.each([
  [300, '1s'],
  [65_000, '1m 5s'],
  [120_000, '2m'],
  [3_600_000, '1h 0m'],
])('offline for %i ms is %s', (ms, words) => expect(offlineTime(ms)).toBe(words))

test('the tools are summed up by what is most urgent', () => {
  const summary = { connected: 3, mostUrgent: null }
  const urgent = {
    toolId: 'cloudflare',
    status: 'unreachable',
    message: 'cloudflare is unreachable',
    trouble: 'is unreachable',
  } as const
  expect(healthTexts(summary, true)).toEqual({
    title: 'Connected tools',
    count: '3/48',
    note: { tone: 'neutral', text: '45 not connected' },
  })
  expect(healthTexts({ ...summary, mostUrgent: urgent }, true).note).toEqual({
    tone: 'danger',
    text: 'Cloudflare is unreachable',
  })
  expect(healthTexts(null, true).note).toBeNull()
  expect(healthTexts(summary, false)).toMatchObject({ title: 'Offline', count: '—/48' })
})

test('presence follows the stage, and stays when the user looks elsewhere', () => {
  const activity = { stageNumber: 2, artifactName: 'PRODUCT.md' } as never
  const cards = [card('Tidewatch', ['done', 'needs_review'], { activity })]
  const project = { id: 'prj_tidewatch' }
  const reviewing = presenceFor('/pipeline/stage/2', project, cards, null)
  expect(reviewing).toEqual({ projectId: project.id, stageNumber: 2, activity: 'Reviewing PRODUCT.md' })
  const asked = cards.map(card => ({ ...card, activity: { ...card.activity!, waitsFor: 'Your answers' } }))
  expect(presenceFor('/pipeline/stage/2', project, asked, null).activity).toBe('Getting the stage ready')
  const browsing = presenceFor('/artifacts', project, cards, reviewing)
  expect(browsing).toEqual({ projectId: project.id, stageNumber: 2, activity: 'Browsing artifacts' })
  expect(presenceFor('/settings', project, cards, browsing)).toBe(browsing)
  expect(presenceFor('/artifacts', { id: 'prj_other' }, cards, browsing).stageNumber).toBeNull()
  const approved = [card('Tidewatch', ['done', 'done'])]
  expect(presenceFor('/artifacts', project, approved, browsing).stageNumber).toBeNull()
  expect(presenceFor('/settings', project, approved, browsing)).toMatchObject({
    projectId: project.id,
    stageNumber: null,
    activity: null,
  })
})

test('the status file hears of running stages, and of nothing while support is at work', () => {
  const project = card('Tidewatch', ['done', 'running'], { currentStage: 2, currentStageName: 'Features' })
  const work = { projects: [project], unread: 2, maintenance: false }
  expect(publicStatus(work)).toMatchObject({
    status: 'busy',
    message: 'Executando o estágio 02 · Features',
    notifications: 2,
  })
  expect(publicStatus({ ...work, projects: [project, project] }).message).toBe('2 execuções em andamento')
  expect(publicStatus({ ...work, maintenance: true })).toMatchObject({
    status: 'busy',
    message: null,
    notifications: 0,
  })
})

test.each([
  ['no record', null, [true, true, true]],
  ['nothing', { permissions: {} }, [false, false, false]],
  ['code only', { permissions: { canApproveCode: true } }, [false, true, false]],
  ['documents only', { permissions: { canApproveDocuments: true } }, [true, true, false]],
])('with %s, the member may run, approve and deploy: %o', (_, record, [run, approve, deploy]) => {
  const access = stageAccess(record as Parameters<typeof stageAccess>[0])
  expect([access.canRun, access.canApprove, access.canDeploy].map(Boolean)).toEqual([run, approve, deploy])
  expect(access.reason === null).toBe(run)
})
