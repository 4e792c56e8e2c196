// One product's whole road in the window: from a premise, through all ten stages, to its production address, and once more
// around for what somebody has missed there.

import { expect, test } from 'vitest'
import { startDeployHost } from '../deploy-host'
import { signIn } from './application'
import { keepOwnWork } from './own-work'
import { picture } from './picture'
import { walk } from './road'
import { ADDRESSES, createProject, prepareRoad, publishLoop } from './road-project'
import { connectTools } from './tools'

const host = await startDeployHost()

/** The names of pictures of the road, by the button that is clicked next. */
const SIGHTS: Record<string, string> = {
  'Approve SPEC.md': 'premise',
  'Approve logo + styleguide': 'identity',
  'Approve design.pen + DESIGN.md': 'screens',
  'Approve Build-plan.md': 'plan',
  'Approve phase 1': 'build',
  'Approve Build-result.md': 'testing',
  'Approve test deployment': 'deployment',
  'Approve and go to production': 'validation',
}

test.runIf(host)(
  'a premise becomes a product in production, and what is found there comes back as its next round',
  async () => {
    const { github, programs, proxy, login, start, pen } = await prepareRoad(host!)
    const application = await start()
    const { page } = application
    const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

    await signIn(page, 'ines@halden.example', 'Halden Works')
    await connectTools(page, { docker: { remote: login }, nginx_proxy_manager: proxy.login })
    await publishLoop(page)
    // The tools were connected past the window's screens, which learn of it by being loaded again.
    await page.reload()
    await createProject(page)

    const isLive = () =>
      page
        .getByText(/is in production/)
        .first()
        .isVisible()

    const ownWork = await keepOwnWork({ github, programs, host: host! })
    const clickedButtons = new Set<string>()
    await walk(page, {
      addresses: ADDRESSES,
      until: isLive,
      async onClick(name) {
        await ownWork.beforeClick(page, name)
        // A button stays for a moment after its click. A second picture would show the stage at work on what comes next.
        if (!SIGHTS[name] || clickedButtons.has(name)) return
        clickedButtons.add(name)
        await picture(page, `road-${SIGHTS[name]}`)
      },
    })

    const visit = () => proxy.visit(ADDRESSES.production)
    expect(await visit()).toContain('Guest book')
    await picture(page, 'road-live')

    // Somebody misses a search, which comes with the next round.
    await page.getByRole('link', { name: 'Pipeline' }).first().click()
    await page.getByTitle('Open the backlog').click()
    await page.getByLabel('Title').fill('Guests can search the greetings')
    await button('Add to backlog').click()
    await page.getByText('Guests can search the greetings').first().waitFor()
    await picture(page, 'road-backlog')
    await page.keyboard.press('Escape')
    await button('Start iteration 2').click()
    await picture(page, 'road-second')

    const hasSearch = async () => (await visit()).includes('type="search"')
    await walk(page, {
      addresses: ADDRESSES,
      until: async () => (await isLive()) && (await hasSearch()),
      onClick: name => ownWork.beforeClick(page, name),
    })
    ownWork.expectUntouched()

    await pen.quit()
    const repository = github.repository('acme/guest-book')
    expect(await repository.git('show', 'main:server.js')).toContain('Guest book')
    expect(await application.quit()).toBe(0)
  },
)
