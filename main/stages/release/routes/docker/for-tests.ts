// For the tests of releases onto a host: versions that are released and brought back.

import { beforeEach } from 'vitest'
import { ROUTE_STEPS } from '../../../../../common/deployments'
import type { DeployHost } from '../../../../../test/deploy-host'
import { ENDS, passedImage } from '../../../../deploy/host/for-tests'
import { published } from '../../../../deploy/publish/for-tests'
import type { DeployStepKey } from '../../../../deploy/records'
import { testSetup } from '../../../../deploy/steps/for-tests'
import { keepChanges } from '../../../../deploy/way-back/undo'
import { type GitProject, gitProject } from '../../../../git/for-tests'
import { rollbackEntry, setupOf } from '../../drive/plan'
import { releaseStep, type TestRelease } from '../for-tests'
import { DOCKER_STEPS } from '.'

/** The product says which version it is, and what it knows. */
export const server = (version: number | string, status = 200) =>
  `${ENDS}require('http').createServer(({ url }, answer) => answer.writeHead(url === '/missing' ? 404 : ${status}).end('${version} ' + process.env.KEY)).listen(3000)\n`

/** The product keeps its orders on disk, in the folders that are given, and answers with all of them: "200 1 a,b" */
export const shop = (version: number | string, ...folders: string[]) =>
  `${ENDS}const fs = require('fs'), all = ${JSON.stringify(folders)}
require('http').createServer(({ url }, answer) => {
  const order = url.slice(1)
  for (const folder of all) if (order) fs.mkdirSync(folder, { recursive: true }), fs.writeFileSync(folder + '/' + order, '')
  answer.end('${version} ' + all.map(folder => fs.existsSync(folder) ? fs.readdirSync(folder) : []).join(' | '))
}).listen(3000)\n`

export const KEY = 'two\nlines'

/** For the top of what is described: a product, the world around its address, and its versions. */
export function versionsOn({ engine, login, sshCommand }: DeployHost) {
  let shop: GitProject
  let world: Awaited<ReturnType<typeof published>>
  beforeEach(async () => {
    world = await published({ sshCommand })
    shop = gitProject()
  })
  const given = () => ({ host: login, checkout: shop.checkout })
  return {
    given,
    /** What a visitor gets: "200 1 two" */
    visit: () => world.visit(),
    /** For a product that keeps its orders. */
    order: (what: string) => world.visit(`/${what}`),
    /** A version that has passed the test environment. */
    version(
      program: string,
      over: Partial<Parameters<typeof releaseStep>[0]> = {},
      dockerfile: readonly string[] = [],
    ): TestRelease {
      shop.commit('server.js', program)
      const setup = testSetup({ env: { KEY, TOKEN: 'a secret token' } })
      const step = releaseStep({ ...given(), sha: shop.git('rev-parse', 'HEAD'), setup, ...over })
      passedImage(engine, step, program, dockerfile)
      return step
    },
  }
}

export async function release(step: TestRelease, from: DeployStepKey = 'build_image'): Promise<void> {
  const keys = ROUTE_STEPS.docker
  for (const key of keys.slice(keys.indexOf(from))) await DOCKER_STEPS[key]?.(step)
  await keepChanges(step)
}

/** As another computer makes it, which has read the release's entry in the log and knows nothing else. */
export function wayBack(to: TestRelease, now: TestRelease): TestRelease {
  const { host, checkout } = now
  const known = structuredClone({ ...to.entry, plan: to.saved })
  const { plan, ...entry } = rollbackEntry(known, '', null)
  const { deploymentId: _, ...rest } = plan
  const step = releaseStep({
    host,
    checkout,
    liveVersion: now.plan.version,
    sha: plan.sha,
    mode: 'rollback',
    setup: setupOf({ plan, ...entry }),
    plan: rest,
  })
  Object.assign(step.entry, entry)
  return step
}
