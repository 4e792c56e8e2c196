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
import { openWaitingStage } from './road'
import { ADDRESSES, PREMISE, prepareRoad, publishLoop } from './road-project'
import { connectTools } from './tools'

const host = await startDeployHost()

/** How long the assistant waits before it asks for the stages again. */
const LOOK_MS = 500

/** What the assistant is told that a stage waits for, and what the user then does in the window. */
const USER_STEPS: [reason: RegExp, act: (page: Page) => Promise<void>][] = [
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

/** The assistant's next step, for which it knows nothing but what the tools tell. Answers what keeps it from one; null after a step. */
async function takeStep(ask: Ask, projectId: string, stage: StageState): Promise<string | null> {
  const { number, status, waitsFor } = stage
  const target = { projectId, stage: number }
  if (waitsFor === 'Your answers') {
    const answers = stage.questions.map(({ id, options }) => ({ id, answer: options[0] }))
    return (await ask('answer_stage_questions', { projectId, answers })).error?.message ?? null
  }

  // The release is approved before it begins, and not afterwards.
  const isRelease = number === 10
  if (status === 'needs_review' || isRelease || /^Your (review|approval) /.test(waitsFor ?? '')) {
    const approve = (flags: object = {}) => ask('approve_stage', { ...target, ...flags })
    const { error } = await approve(isRelease ? { confirmation: 'DEPLOY' } : {})
    // A refusal may name what the assistant has to say to approve all the same.
    const flag = /Set (\w+) to approve anyway/.exec(error?.message)?.[1]
    const lastError = flag ? (await approve({ [flag]: true })).error : error
    return lastError?.message ?? null
  }

  if (status === 'running') return waitsFor
  return (await ask('start_stage', target))?.error?.message ?? null
}

/** What the application asks the user before an approval, in this order. */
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

  let lastState = ''
  let changedAt = Date.now()
  for (;;) {
    const { stages } = await ask('get_stages', { projectId })
    const stage: StageState | undefined = stages.find(({ status }: StageState) => status !== 'done')
    if (!stage) break
    const state = JSON.stringify(stage)
    if (state !== lastState) changedAt = Date.now()
    lastState = state

    const obstacle = await takeStep(ask, projectId, stage)
    if (Date.now() - changedAt > WORK_MS) throw new Error(`Nothing leads on: ${obstacle} ${state}`)
    const userStep = USER_STEPS.find(([reason]) => reason.test(obstacle ?? ''))
    if (userStep) {
      const [, act] = userStep
      await openWaitingStage(page)
      await act(page)
    }
    await sleep(LOOK_MS)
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
