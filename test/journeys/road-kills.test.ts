// The road from a premise to production, on which things die at moments that chance has drawn. Always the same ones, since
// whoever changes something else needs an answer that they can trust. To look for more:
// PLOVIN_KILLS_SEED=random PLOVIN_KILLS=20 npm test -- test/journeys/road-kills.test.ts

import { execFileSync } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFailed, test } from 'vitest'
import { startDeployHost } from '../deploy-host'
import { drawAccidents, strike } from './accidents'
import { signIn } from './application'
import { breakableLine } from './breakable-line'
import { keepOwnWork } from './own-work'
import { walk } from './road'
import { GREETING, PRODUCT } from './road-product'
import { ADDRESSES, createProject, prepareRoad, publishLoop } from './road-project'
import { signInElsewhere } from './sign-in-elsewhere'
import { connectTools } from './tools'

const { PLOVIN_KILLS_SEED: seedSetting = '927415' } = process.env
const seed = seedSetting === 'random' ? randomInt(1_000_000) : Number(seedSetting)
const kills = Number(process.env.PLOVIN_KILLS || 5)

/** A person needs so many clicks when nothing happens. */
const CLICKS = 32

const host = await startDeployHost()

test.runIf(host)(`a product gets to production through ${kills} accidents (seed ${seed})`, async () => {
  const beginning = Date.now()
  /** What has happened, and when: printed if the test fails. */
  const story: string[] = []
  const say = (text: string) => story.push(`${Math.round((Date.now() - beginning) / 1000)} s: ${text}`)
  onTestFailed(() => console.log(story.join('\n')))
  const { world, github, programs, proxy, login, start, pen } = await prepareRoad(host!, { pauseMs: 300 })
  const line = await breakableLine(world.services.addresses)

  let application = await start(line.addresses)
  let { page } = application
  await signIn(page, 'ines@halden.example', 'Halden Works')
  await connectTools(page, { docker: { remote: login }, nginx_proxy_manager: proxy.login })
  await publishLoop(page)

  const ownWork = await keepOwnWork({ github, programs, host: host! })
  const accidents = drawAccidents(seed, kills, CLICKS)
  console.log(`PLOVIN_KILLS_SEED=${seed} PLOVIN_KILLS=${kills}`)

  const hasEnded = () => application.process.exitCode !== null || application.process.signalCode !== null
  const isOver = () => hasEnded() || page.isClosed()
  let clicks = 0
  let lastButton = ''
  /** Null as long as no accident is on its way. After one that ends the application or its window, it stays set until both are back. */
  let happening: Promise<void> | null = null

  const onClick = (name: string) => {
    // Somebody who gets no answer clicks once more, which isn't counted.
    if (name === lastButton) return
    lastButton = name
    say(`${++clicks}. ${name}`)

    if (happening || !accidents[0] || clicks < accidents[0].click) return
    const accident = accidents.shift()!
    happening = sleep(accident.afterMs).then(async () => {
      say(`*** ${accident.kind} (${accident.afterMs} ms later)`)
      await strike(accident, { application, page, line })
      if (!isOver()) happening = null
    })
  }

  const ask = await signInElsewhere(world.services)
  const isLive = () =>
    page
      .getByText(/is in production/)
      .first()
      .isVisible()

  // Each round ends with the product in production, or with an accident.
  for (;;) {
    try {
      if (!(await ask('GET', '/projects')).length) {
        onClick('Create project')
        await createProject(page)
      }
      await walk(page, {
        addresses: ADDRESSES,
        until: async () => isOver() || (await isLive()),
        async onClick(name) {
          await ownWork.beforeClick(page, name)
          onClick(name)
        },
      })
      if (!happening) break
    } catch (error) {
      // Only an accident excuses a failure.
      if (!happening) throw error
    }

    await happening
    happening = null
    if (hasEnded()) {
      application = await start(line.addresses)
      page = application.page
    } else if (page.isClosed()) {
      page = await application.reopened()
    }
    lastButton = ''
  }

  await pen.quit()
  expect(await application.quit()).toBe(0)

  // The product is there, once.
  expect(await proxy.visit(ADDRESSES.production)).toMatch(/^200 .*Guest book/)
  expect(proxy.hosts.flatMap(site => site.domain_names).toSorted()).toEqual(
    Object.values(ADDRESSES).toSorted(),
  )
  // What a release that was cut off had started is kept for a while, stopped: it may have stored something.
  expect(host!.engine.docker('ps', '--format', '{{.Names}}').trim().split('\n').toSorted()).toEqual([
    expect.stringMatching(/^plovin-guest-book-production-/),
    expect.stringMatching(/^plovin-guest-book-test-/),
  ])

  // The product's code is whole, and everything in it was done once.
  const repository = github.repository('acme/guest-book')
  say(await repository.git('log', '--graph', '--format=%h %s', 'main'))
  const expected = { ...PRODUCT, 'greet.js': GREETING.replace('Hello', 'Welcome') }
  for (const [path, content] of Object.entries(expected)) {
    expect(await repository.git('show', `main:${path}`), path).toBe(content.replace(/\n$/, ''))
  }
  expect(await repository.git('grep', '-lE', '^(<{7}|>{7})( |$)', 'main').catch(() => '')).toBe('')

  const subjects = (await repository.git('log', '--format=%s', 'main'))
    .split('\n')
    .filter(subject => /^(feat|fix|Merge)\b/.test(subject))
  expect(subjects.toSorted()).toEqual([...new Set(subjects)].toSorted())
  expect(subjects).toEqual(
    expect.arrayContaining([
      'feat(book): let guests sign',
      'feat(book): host sign-in',
      'fix(book): welcome guests',
    ]),
  )

  const checkout = join(programs.env.HOME!, 'Plovin', 'guest-book')
  const localGit = (...args: string[]) => execFileSync('git', ['-C', checkout, ...args], { encoding: 'utf8' })
  ownWork.expectUntouched()
  expect(localGit('stash', 'list')).toBe('')
  expect(localGit('worktree', 'list').trim().split('\n')).toHaveLength(1)
  expect(readdirSync(join(checkout, '.git')).filter(name => name.endsWith('.lock'))).toEqual([])

  // Nothing waits, and nothing seems to be still running.
  const [project] = await ask('GET', '/projects')
  const stages: { status: string }[] = await ask('GET', `/projects/${project.id}/stages`)
  expect(stages.map(({ status }) => status)).toEqual(stages.map(() => 'done'))
  const runs: { status: string }[] = await ask('GET', '/runs?limit=100')
  expect(runs.filter(({ status }) => !['done', 'failed', 'canceled'].includes(status))).toEqual([])
})
