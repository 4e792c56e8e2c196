// The whole road with two people, each at a computer of their own. They take turns: what the agent of one has made, the other
// approves, and work that stands still on one computer goes on on the other.

import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDeployHost } from '../deploy-host'
import { addAccountFor, signIn } from './application'
import { keepOwnWork } from './own-work'
import { picture } from './picture'
import { BEGINNINGS, CONTINUE_HERE, DECISIONS, ONWARDS, walk } from './road'
import { ADDRESSES, createProject, prepareRoad, publishLoop } from './road-project'
import { connectTools } from './tools'

const host = await startDeployHost()

const RUI = 'rui@halden.example'
/** What the other person does, at their own computer. */
const APPROVALS = DECISIONS.filter(({ source }) => /Approve|Merge|Select/.test(source))
/** What the person does in whose hands a stage is. */
const WORK = [...DECISIONS.filter(offer => !APPROVALS.includes(offer)), ...BEGINNINGS]
/** This stage begins on Ines's computer, and goes on on Rui's. */
const BUILD = 6

/** The only project, as this window knows it; null before there is one. */
const readProject = (page: Page) =>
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
    const { world, github, programs, proxy, login, start, pen, addComputer } = await prepareRoad(host!)
    const computerOfRui = addComputer()
    const [applicationOfInes, applicationOfRui] = await Promise.all([start(), computerOfRui.start()])
    const ines = applicationOfInes.page
    const rui = applicationOfRui.page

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
    /** Also finds out which stage it is now. */
    async function isLive() {
      const project = await readProject(ines)
      const index = project?.stages.findIndex(({ status }) => status !== 'done') ?? 0
      if (index >= 0) stage = index + 1
      else wasLive = true
      return wasLive
    }
    // She keeps unfinished work in her folder, of which he gets nothing.
    const ownWork = await keepOwnWork({ github, programs, host: host! })
    /** As `6 Rui: Continue here`. */
    const steps: string[] = []

    const walkAs = (name: string, page: Page, buttons: () => readonly RegExp[]) =>
      walk(page, {
        addresses: ADDRESSES,
        until: isLive,
        buttons: () => [...buttons(), ...ONWARDS],
        async onClick(text) {
          await ownWork.beforeClick(page, text)
          steps.push(`${stage} ${name}: ${text}`)
        },
      })
    /** Ines begins the stages with even numbers and the first, Rui the others. */
    const isHers = () => stage === 1 || stage % 2 === 0

    await Promise.all([
      walkAs('Ines', ines, () => {
        if (stage === BUILD) return [...APPROVALS, ...WORK]
        if (isHers()) return WORK
        return APPROVALS
      }),
      walkAs('Rui', rui, () => {
        if (stage === BUILD) return CONTINUE_HERE
        if (isHers()) return APPROVALS
        return WORK
      }),
    ]).catch(async error => {
      await picture(ines, 'shared-ines')
      await picture(rui, 'shared-rui')
      throw new Error(steps.join('\n'), { cause: error })
    })

    expect(await proxy.visit(ADDRESSES.production)).toContain('Guest book')
    expect(steps.join('\n')).toContain('6 Rui: Continue here')
    const { stages = [] } = (await readProject(rui)) ?? {}
    expect(new Set(stages.map(({ gate }) => gate.approvedBy)).size).toBe(2)
    const files = await github.repository('acme/guest-book').git('ls-tree', '--name-only', 'main')
    expect(files).toContain('server.js')
    expect(files).not.toContain('half.js')
    ownWork.expectUntouched()

    // The design application runs only where a stage has opened it.
    for (const each of [pen, computerOfRui.pen]) await each.quit().catch(() => {})
    expect(await applicationOfRui.quit()).toBe(0)
    expect(await applicationOfInes.quit()).toBe(0)
  },
)
