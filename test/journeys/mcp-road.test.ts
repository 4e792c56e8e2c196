// A coding assistant takes a product from its premise to production. Its user answers what the application asks them, and
// does what is nobody else's: they pick the logo and say the addresses.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDeployHost } from '../deploy-host'
import { WORK_MS } from '../patience.mjs'
import { signIn } from './application'
import { type Ask, connectAssistant } from './assistant'
import { picture } from './picture'
import { toWhatWaits } from './road'
import { ADDRESSES, connectTools, PREMISE, prepareRoad, publishLoop } from './road-project'

const host = await startDeployHost()

const LOOK_MS = 500

/** What the user does in the window, by what the assistant is told that a stage waits for. */
const PERSON: [RegExp, (page: Page) => Promise<void>][] = [
  [/choice of a logo/, page => page.getByRole('button', { name: 'Select Direction B · Ribbon' }).click()],
  [/Set up the test environment/, page => setUp(page, 'Set up the environment', 'Test address')],
  [/Set up the production address/, page => setUp(page, 'Set up production', 'Production address')],
]

async function setUp(page: Page, button: string, label: 'Test address' | 'Production address') {
  await page.getByRole('button', { name: button }).first().click()
  await page.getByLabel(label).fill(ADDRESSES[label === 'Test address' ? 'test' : 'production'])
  await page.getByRole('button', { name: 'Save', exact: true }).click()
}

interface StageState {
  number: number
  status: string
  waitsFor: string | null
  questions: { id: string; options: string[] }[]
}

/** Knows nothing but what the tools tell. Gives what has kept it from going on; null: something was done. */
async function step(ask: Ask, projectId: string, stage: StageState): Promise<string | null> {
  const { number, status, waitsFor } = stage
  const of = { projectId, stage: number }
  if (waitsFor === 'Your answers') {
    const answers = stage.questions.map(({ id, options }) => ({ id, answer: options[0] }))
    return (await ask('answer_stage_questions', { projectId, answers })).error?.message ?? null
  }
  const isRelease = number === 10
  if (status === 'needs_review' || isRelease || /^Your (review|approval) /.test(waitsFor ?? '')) {
    const approve = (more: object = {}) => ask('approve_stage', { ...of, ...more })
    const { error } = await approve(isRelease ? { confirmation: 'DEPLOY' } : {})
    const flag = /Set (\w+) to approve anyway/.exec(error?.message)?.[1]
    const left = flag ? (await approve({ [flag]: true })).error : error
    return left?.message ?? null
  }
  if (status === 'running') return waitsFor
  return (await ask('start_stage', of))?.error?.message ?? null
}

/** As the application words them, each once. */
const QUESTIONS = [
  'Premise',
  'Features',
  'Identity',
  'Screens',
  'Phases',
  'Build',
  'Testing',
  'Test deployment',
  'Validation',
].map(stage => `Approve ${stage} of “Guest Book”?`)

test.runIf(host)('an assistant takes a premise to production, and its user decides', async () => {
  const { github, proxy, login, start, pen } = await prepareRoad(host!)
  const application = await start()
  const { page } = application
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await connectTools(page, { docker: { remote: login }, nginx_proxy_manager: proxy.login })
  const templateId = await publishLoop(page)
  const ask = await connectAssistant(page)
  const questions: string[] = []
  page.context().on('page', async question => {
    questions.push(await question.getByRole('heading').first().innerText())
    await question.getByRole('button', { name: 'Approve' }).click()
  })

  const { id: projectId } = await ask('create_project', {
    name: 'Guest Book',
    premise: PREMISE,
    templateId,
    sourceMode: 'create',
    repositoryName: 'acme/guest-book',
  })
  await page.getByRole('link', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'Open', exact: true }).click()

  let seen = ''
  for (let moved = Date.now(); ; await sleep(LOOK_MS)) {
    const { stages } = await ask('get_stages', { projectId })
    const stage: StageState | undefined = stages.find(({ status }: StageState) => status !== 'done')
    if (!stage) break
    const now = JSON.stringify(stage)
    if (now !== seen) moved = Date.now()
    seen = now
    const kept = await step(ask, projectId, stage)
    if (Date.now() - moved > WORK_MS) throw new Error(`Nothing leads on: ${kept} ${now}`)
    const act = PERSON.find(([sign]) => sign.test(kept ?? ''))?.[1]
    if (!act) continue
    await toWhatWaits(page)
    await act(page)
  }
  expect([...new Set(questions)]).toEqual([...QUESTIONS, 'Deploy Guest Book to production?'])
  expect(await proxy.visit(ADDRESSES.production)).toContain('Guest book')
  expect(await github.repository('acme/guest-book').git('show', 'main:server.js')).toContain('Guest book')
  await page
    .getByText(/is in production/)
    .first()
    .waitFor()
  await picture(page, 'mcp-road-live')
  await pen.quit()
  expect(await application.quit()).toBe(0)
})
