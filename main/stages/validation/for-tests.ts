// For the tests of whole validations: a product that is deployed to test and really answers, and a browser to look at it.

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { findBrowser } from '../../../scripts/browser.mjs'
import { PATIENCE_MS } from '../../../test/patience.mjs'
import { createDeployment, finishDeployment, updateStep } from '../../deploy/service'
import { call } from '../../session'
import { must } from '../../session/for-tests'
import { isIdle } from '../common/work'
import { type StagesInput, testStages } from '../for-tests'
import { BY_HAND } from '../test-deploy/drive/for-tests'
import { stage09 } from './operations'
import type { PlannedScenario, Stage09View, ValidationPlan } from './records'
import { store } from './store'

/** What a path shows; with a number, its status too. */
export type Pages = Record<string, string | [status: number, body: string]>

/** One scenario for each text: it is looked for on the page of that path. The requirements have the same order. */
export const planOf = (...looks: [path: string, text: string][]): ValidationPlan => ({
  scenarios: looks.map(([path, text], at) => ({
    key: `S-0${at + 1}`,
    id: `S-0${at + 1}`,
    feature: 'Ticket sales',
    name: `Shows ${text}`,
    steps: [
      { action: 'goto', path },
      { action: 'expect_text', text },
    ],
  })) as PlannedScenario[],
  requirements: looks.map(([, text], at) => ({
    id: `R-0${at + 1}`,
    text: `Visitors see ${text}`,
    scenarioIds: [`S-0${at + 1}`],
  })),
})

export const answer = (value: object) => ({
  say: `Here it is.\n\n\`\`\`json\n${JSON.stringify(value)}\n\`\`\``,
})

/** Version v1 is live, and the stages before are approved. */
export async function deployedShop(pages: Pages = { '/': '<h1>Tickets</h1>' }, input: StagesInput = {}) {
  const t = await testStages({ upTo: 'validation', ...BY_HAND, ...input })
  t.add('playwright-mcp')
  vi.stubEnv('PLAYWRIGHT_BROWSERS_PATH', join(t.folder, 'browsers'))
  // How long the browser waits for what never comes.
  vi.stubEnv('PLAYWRIGHT_MCP_TIMEOUT_ACTION', '2000')
  const executable = findBrowser()
  if (executable) vi.stubEnv('PLAYWRIGHT_MCP_EXECUTABLE_PATH', executable)

  const shown = { ...pages }
  const server = createServer(({ url = '/' }, response) => {
    const page = shown[url] ?? [404, '<h1>Not found</h1>']
    const [status, body] = typeof page === 'string' ? [200, page] : page
    response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' })
    response.end(`<!doctype html><html lang="en"><title>Shop</title>${body}`)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const deploy = async (imageTag: string, result: 'succeeded' | 'failed' = 'succeeded') => {
    const made = must(
      await createDeployment(t.id, { environment: 'test', route: 'docker', imageTag, commit: null }),
    )
    for (const status of ['running', result] as const) {
      must(await updateStep(made.id, 'configure_proxy', { status }))
    }
    must(await finishDeployment(made.id, result))
  }
  must(await call('PATCH', `/projects/${t.id}/environments/test`, { url }))
  await deploy('v1')

  const idle = async () => {
    const record = must(await store.recordOf(t.id))
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
    return must(await stage09.state(t.id)) as Stage09View
  }
  return {
    ...t,
    url,
    /** The pages change as the test changes this. */
    pages: shown,
    /** Another version is live then, unless it fails and is taken back. */
    deploy,
    planScenarios: (plan: ValidationPlan) => t.planTurn(/as the planner of stage 09/, [answer(plan)]),
    idle,
    /** Waits for the end of the run. */
    async validate(
      ...options: Parameters<typeof stage09.start> extends [string, ...infer Rest] ? Rest : never
    ) {
      must(await stage09.start(t.id, ...options))
      return idle()
    },
  }
}
