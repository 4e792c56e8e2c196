// A product on a real host whose validation fails: an agent fixes it, the fix is deployed there, and a real browser finds it.

import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findBrowser } from '../../../../../scripts/browser.mjs'
import { describeOnHost } from '../../../../../test/deploy-host'
import { registerStage } from '../../../../pipeline'
import { approveStage } from '../../../../session'
import { must } from '../../../../session/testing'
import { isIdle } from '../../../common/work'
import { BY_HAND, FOR_BROWSERS, server, testedShop } from '../../../test-deploy/drive/testing'
import { stage08 } from '../../../test-deploy/operations'
import { store as testStore } from '../../../test-deploy/store'
import { isFixing } from '../../memory'
import { stage09 } from '../../operations'
import { store } from '../../store'
import { planOf } from '../../testing'

/**
 * Five minutes in milliseconds, the limit for each of the two long waits: the first deployment,
 * and the fix with the validation after it.
 */
const LONG = 300_000

await describeOnHost('a fix of the validation', host => {
  test('goes live on the test environment by itself, and passes there', async () => {
    const t = await testedShop(host, { hostname: FOR_BROWSERS }, BY_HAND)
    t.add('playwright-mcp')
    vi.stubEnv('PLAYWRIGHT_BROWSERS_PATH', join(t.folder, 'browsers'))
    // The browsers path above points into the test's own folder, so a browser that is already on
    // the computer has to be named by its executable.
    const executable = findBrowser()
    if (executable) vi.stubEnv('PLAYWRIGHT_MCP_EXECUTABLE_PATH', executable)
    registerStage('deploy_test', stage08)
    registerStage('validation', stage09)
    t.commit(server('Tickets'))
    must(await stage08.state(t.id))
    expect(await isIdle(must(await testStore.recordOf(t.id)), LONG)).toBe(true)
    must(await approveStage(t.id, 8, {}))

    // The committed page shows only "Tickets", so S-01 can pass while S-02, which looks for
    // "Refunds", fails and gives the agent something to fix.
    const plan = planOf(['/', 'Tickets'], ['/', 'Refunds'])
    t.planTurn(/as the planner of stage 09/, [{ say: JSON.stringify(plan) }])
    t.planTurn(/as the fixer of stage 09/, [
      { write: 'server.js', content: server('Tickets and Refunds') },
      { say: 'COMMIT: feat: sell refunds' },
    ])
    // Automatic fixes are off by default, so this comes before the start: otherwise the failure
    // would stay as it is and the trail empty.
    must(await stage09.setAutoFix(t.id, true))
    must(await stage09.start(t.id))
    const r = must(await store.recordOf(t.id))
    const trail = async () => must(await stage09.state(t.id)).autoFix.trail
    // Both conditions count: no fix is active before the first one begins either, and the first
    // note alone isn't the end, since a second follows.
    await expect.poll(async () => (await trail()).length > 0 && !isFixing(r), { timeout: LONG }).toBe(true)
    // Read only now, because the fix moves `main`: earlier, this would be the version that shows
    // only "Tickets".
    const version = t.remote.git('rev-parse', 'main').slice(0, 7)
    expect(must(await stage09.state(t.id))).toMatchObject({
      phase: 'ready',
      target: { version },
      error: null,
    })
    expect((await trail()).map(({ title }) => title)).toEqual([
      `Claude Code committed ${version}`,
      'Passed after 1 automatic fix',
    ])
    expect(await t.proxy.visit(FOR_BROWSERS)).toBe('200 Tickets and Refunds')
  })
})
