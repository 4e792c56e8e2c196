// The whole road with two people, each at a computer of their own. They take turns: what the agent of one has made, the other
// approves, and work that stands still on one computer goes on on the other.

import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDeployHost } from '../deploy-host'
import { addAccountFor, signIn } from './application'
import { picture } from './picture'
import { BEGINNINGS, CONTINUE_HERE, DECISIONS, ONWARDS, walk } from './road'
import { ADDRESSES, connectTools, createProject, prepareRoad, publishLoop } from './road-project'

const host = await startDeployHost()

const RUI = 'rui@halden.example'
const APPROVALS = DECISIONS.filter(({ source }) => /Approve|Merge|Select/.test(source))
const REST = [...DECISIONS.filter(offer => !APPROVALS.includes(offer)), ...BEGINNINGS]
const BUILD = 6

const project = (page: Page) =>
  page.evaluate(async () => {
    const { pipeline } = window.plovin!
    const listed = await pipeline.listProjects()
    if (!listed.ok || !listed.data[0]) return null
    const found = await pipeline.getProject(listed.data[0].id)
    return found.ok ? found.data : null
  })

test.runIf(host)(
  'two people take turns from a premise to production, each on a computer of their own',
  async () => {
    const { world, github, programs, proxy, login, start, pen, another } = await prepareRoad(host!)
    const his = another()
    const [hers, ruis] = await Promise.all([start(), his.start()])
    const ines = hers.page
    const rui = ruis.page
    const tools = { docker: { remote: login }, nginx_proxy_manager: proxy.login }
    await signIn(ines, 'ines@halden.example', 'Halden Works')
    await connectTools(ines, tools)
    await addAccountFor(RUI, world)
    await ines.evaluate(email => window.plovin!.workspace.invite(email, 'product_builder'), RUI)
    await signIn(rui, RUI)
    await connectTools(rui, tools)
    await publishLoop(ines)
    // Her agent stops in the middle of the build.
    programs.planTurn(/^Prepare phase 1/m, [{ write: 'half.js', content: 'half' }, { hang: true }])
    await createProject(ines)
    // He looks at the list, where it appears.
    await rui.getByRole('listitem').filter({ hasText: 'Guest Book' }).getByRole('button').first().click()

    let stage = 1
    let wasLive = false
    async function isLive() {
      const now = await project(ines)
      const at = now?.stages.findIndex(({ status }) => status !== 'done') ?? 0
      wasLive ||= at < 0
      if (at >= 0) stage = at + 1
      return wasLive
    }
    const steps: string[] = []
    const goes = (name: string, page: Page, offers: () => readonly RegExp[]) =>
      walk(page, {
        addresses: ADDRESSES,
        until: isLive,
        offers: () => [...offers(), ...ONWARDS],
        takes: what => steps.push(`${stage} ${name}: ${what}`),
      })
    const isHers = () => stage === 1 || stage % 2 === 0
    await Promise.all([
      goes('Ines', ines, () => {
        if (stage === BUILD) return [...APPROVALS, ...REST]
        if (isHers()) return REST
        return APPROVALS
      }),
      goes('Rui', rui, () => {
        if (stage === BUILD) return CONTINUE_HERE
        if (isHers()) return APPROVALS
        return REST
      }),
    ]).catch(async error => {
      await picture(ines, 'shared-ines')
      await picture(rui, 'shared-rui')
      throw new Error(steps.join('\n'), { cause: error })
    })
    expect(await proxy.visit(ADDRESSES.production)).toContain('Guest book')
    expect(steps.join('\n')).toContain('6 Rui: Continue here')
    const { stages = [] } = (await project(rui)) ?? {}
    expect(new Set(stages.map(({ gate }) => gate.approvedBy)).size).toBe(2)
    const files = await github.repository('acme/guest-book').git('ls-tree', '--name-only', 'main')
    expect(files).toContain('server.js')
    expect(files).not.toContain('half.js')
    // Only where a stage has opened it.
    for (const each of [pen, his.pen]) await each.quit().catch(() => {})
    expect(await ruis.quit()).toBe(0)
    expect(await hers.quit()).toBe(0)
  },
)
