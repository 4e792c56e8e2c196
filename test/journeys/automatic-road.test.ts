// The whole road with automatic gates. Nobody watches it: a person comes when they are called, and does what only they can.

import { expect, test } from 'vitest'
import { startDeployHost } from '../deploy-host'
import { WORK_MS } from '../patience.mjs'
import { signIn } from './application'
import { keepOwnWork } from './own-work'
import { picture } from './picture'
import { walk } from './road'
import { ADDRESSES, createProject, prepareRoad, publishLoop } from './road-project'
import { connectTools } from './tools'

const host = await startDeployHost()

/** These buttons remain for a person: no gate opens by itself what they lead to. */
const FOR_A_PERSON = [
  /^Deploy to production$/,
  /^Release anyway$/,
  /^Merge and approve( the stage)?$/,
  /^Save$/,
  /^Send answers$/,
  /^Approve (brainstorm|phase \d+)$/,
  /^Generate missing flow$/,
  /^Set up (the environment|production)$/,
]

test.runIf(host)(
  'with automatic gates the stages go on by themselves, and whoever is needed hears of it',
  async () => {
    const { github, programs, proxy, login, start, pen } = await prepareRoad(host!)
    const application = await start({ PLOVIN_TEAM_WATCH: '1' })
    const { page } = application
    await signIn(page, 'ines@halden.example', 'Halden Works')
    await connectTools(page, { docker: { remote: login }, nginx_proxy_manager: proxy.login })
    await publishLoop(page, 'auto')
    await createProject(page)

    const readProject = () =>
      page.evaluate(async () => {
        const listed = await window.plovin!.pipeline.listProjects()
        return listed.ok ? listed.data[0] : undefined
      })

    const ownWork = await keepOwnWork({ github, programs, host: host! })
    /** Does what only a person can, until the stage is done. */
    const decideOn = (stage: number) =>
      walk(page, {
        addresses: ADDRESSES,
        buttons: () => FOR_A_PERSON,
        until: async () => (await readProject())?.stageStatuses[stage - 1] === 'done',
        onClick: name => ownWork.beforeClick(page, name),
      })

    // Whoever has begun the project has its first questions on the screen, and needs no notice of them.
    await decideOn(1)

    /** The stages to which notices have called her, in their order. */
    const calledTo: number[] = []
    while ((await readProject())?.state !== 'in_production') {
      await page.evaluate(() => {
        location.hash = '#/notifications'
      })
      const calls = page
        .getByRole('listitem')
        .filter({ hasText: 'Unread.' })
        .filter({ hasText: /is waiting (on you|for your approval)/ })
      await calls.first().waitFor({ timeout: WORK_MS })
      await picture(page, `called-${calledTo.length}`)

      const stage = Number(/Stage (\d+)/.exec(await calls.first().innerText())?.[1])
      calledTo.push(stage)
      await calls.first().getByRole('button').last().click()
      await decideOn(stage)
    }

    // A screen is missing in stage 4, phases are merged in stage 6, and both deployments need an address.
    expect(calledTo).toEqual([4, 6, 8, 10])
    expect(await proxy.visit(ADDRESSES.production)).toContain('Guest book')
    const features = await page.evaluate(async () => {
      const { pipeline } = window.plovin!
      const listed = await pipeline.listProjects()
      if (!listed.ok) return []
      const iterations = await pipeline.listIterations(listed.data[0]!.id)
      return iterations.ok ? iterations.data[0]?.features.map(({ name }) => name) : []
    })
    expect(features).toContain('Sign the book')
    ownWork.expectUntouched()

    await pen.quit()
    expect(await application.quit()).toBe(0)
  },
)
