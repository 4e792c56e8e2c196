/*
 * Drives the Vercel steps of a release against a local account, DNS and website, without the smoke
 * test that follows them. `world` sets these up, and its `release` runs the steps in production
 * order: project, build, DNS, name. The tests queue what the new deployment answers and then look
 * at the account's aliases and deployments, which show whether visitors were moved and whether
 * something was built. The first test is one long story, in which each part relies on the
 * deployments and aliases left by the one before.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { testSetup } from '../../../../deploy/steps/for-tests'
import { assignAddress, vercelDns } from '../../../../deploy/vercel/address'
import { vercelShop } from '../../../../deploy/vercel/for-tests'
import { undoChanges } from '../../../../deploy/way-back/undo'
import { releaseStep } from '../for-tests'
import type { ReleaseContext } from '../records'
import { buildRelease } from './build'
import { prepareRelease, releaseCauses } from './steps'

const HOSTNAME = 'shop.example.com'

async function world() {
  const shop = await vercelShop()
  /** What the deployments answer under their own addresses, one after the other. */
  const answers: (number | string)[] = []
  // One entry for each request, its path and the pass it carried: "/ -" is a request without a
  // pass.
  const asked: (string | undefined)[] = []
  const site = createServer(({ headers, url }, response) => {
    asked.push(`${url} ${headers['x-vercel-protection-bypass'] ?? '-'}`)
    // Once the queue is empty the site answers 200, so a test queues only the answers that differ.
    // A number is a status and a string is the address of a redirect.
    const answer = answers.shift() ?? 200
    if (typeof answer === 'string') response.writeHead(308, { location: answer })
    else response.statusCode = answer
    response.end()
  })
  await new Promise<void>(resolve => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  // `origin` ignores the deployment's name and leads to the local site. With a second of 1 ms, the
  // waits between attempts are 3 ms and 6 ms.
  const soon = { secondMs: 1, origin: () => `http://127.0.0.1:${(site.address() as AddressInfo).port}` }
  const step = (given: Partial<Parameters<typeof releaseStep>[0]> = {}) =>
    releaseStep({
      host: null,
      checkout: shop.shop.checkout,
      sha: shop.shop.git('rev-parse', 'HEAD'),
      ...given,
    })
  // The name is assigned last, after buildRelease has had an answer; if that throws, neither DNS
  // nor the alias is touched.
  const release = async (context: ReleaseContext) => {
    const prepared = await prepareRelease(context, soon)
    const built = await buildRelease(context, soon)
    await vercelDns(context, soon)
    await assignAddress(context, soon)
    return [prepared, built].map(({ detail }) => detail)
  }
  return { ...shop, answers, asked, soon, step, release }
}

test('a release gets the production name once it answers, and the version before comes back without a build', async () => {
  const { account, dns, shop, answers, step, soon, release } = await world()
  // A record from before Plovin, which the undo further down has to restore with its address and
  // its proxy setting.
  dns.records.push({ id: 'old', name: HOSTNAME, type: 'A', content: '203.0.113.9', proxied: true } as never)
  const first = step({
    notes: ['Production variables: PUBLIC_URL → https://shop.example.com'],
    setup: testSetup({ env: { KEY: '1' } }),
  })
  first.plan.hostname = HOSTNAME
  expect(await release(first)).toEqual([
    'Personal account · shop (new) · 1 production variable',
    'dpl_1 · dpl_1.vercel.example · ready · answers 200',
  ])
  expect(first.lines).toContain('info Production variables: PUBLIC_URL → https://shop.example.com')
  expect(first.lines.join()).toContain(`${HOSTNAME} moves to a release only when Plovin switches it.`)
  // With automatic domains off, a finished production build doesn't take the production name by
  // itself. That is left to assignAddress.
  expect(account.projects).toMatchObject([{ autoAssignCustomDomains: false, variables: { KEY: '1' } }])
  expect(account.deployments).toMatchObject([{ target: 'production' }])
  expect(first.entry.applied).toMatchObject({ names: ['KEY'] })
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
  // What was there before the first release gets its visitors back.
  expect(await undoChanges(first)).toMatchObject([
    { kind: 'alias' },
    { kind: 'dns', to: expect.stringContaining('203.0.113.9') },
  ])
  expect(dns.records).toMatchObject([{ type: 'A', content: '203.0.113.9', proxied: true }])

  shop.commit('a.txt', '2')
  const broken = step()
  await prepareRelease(broken, soon)
  // A single 500 is enough to fail. If it were asked again, the site would answer 200 and the
  // release would pass.
  answers.push(500)
  await expect(buildRelease(broken, soon)).rejects.toThrow('The new deployment answers 500 on its own URL.')
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
  // The second try finds the deployment of the first and only asks it again, so the account still
  // has two.
  expect((await buildRelease(broken, soon)).detail).toContain('already built')
  await assignAddress(broken, soon)
  expect(account.deployments).toHaveLength(2)
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_2' })

  // A copy, so that the rollback's steps don't write into the first release's plan.
  const { vercel } = structuredClone(first.plan)
  // Without a commit id bringCommit would throw, so this also shows that a rollback doesn't ask
  // for the commit in either step.
  const back = () => step({ mode: 'rollback', sha: null, plan: { vercel, version: 'v1' } })
  expect(await release(back())).toEqual([
    'Personal account · shop · a rollback keeps its variables',
    'dpl_1 · dpl_1.vercel.example · kept for the rollback · answers 200',
  ])
  expect(account.deployments).toHaveLength(2)
  expect(account.aliases).toEqual({ [HOSTNAME]: 'dpl_1' })
  // Now dpl_1 is gone from the account. The message has no state in brackets, because there is no
  // deployment to take one from.
  account.deployments.pop()
  await expect(buildRelease(back(), soon)).rejects.toThrow(
    'v1’s deployment isn’t on Vercel any more: it can’t be rolled back to.',
  )
})

// Anything below 500 counts as an answer, even 404. 401 is asked again with a pass, and a second
// 403 is accepted as protected. 502 and 503 are repeated up to the third attempt, which gets the
// 204 here. A redirect to another host ends the check at once.
test.each([
  [[401, 200], 'answers 200'],
  [[403, 403], 'answers 403 (protected)'],
  [[404], 'answers 404'],
  [[502, 503, 204], 'answers 204'],
  // The canonical name leads nowhere before the first release.
  [['http://shop.invalid/'], 'leads to shop.invalid'],
])('a new deployment that answers %j %s', async (given, answer) => {
  const { answers, asked, step, soon } = await world()
  const context = step()
  await prepareRelease(context, soon)
  answers.push(...given)
  const { detail } = await buildRelease(context, soon)
  expect(detail).toBe(`dpl_1 · dpl_1.vercel.example · ready · ${answer}`)
  // The first answer decides: the pass is looked up only after a 401 or 403, so in the other cases
  // the last request must have gone without one.
  const isLocked = given[0] === 401 || given[0] === 403
  expect(asked.at(-1)).toBe(isLocked ? '/ bypass-secret-0123' : '/ -')
  // The pass opens protected deployments, so it must not get into the log.
  expect(context.lines.join()).not.toContain('bypass-secret')
})

// Looks at the first cause, the one a reader tries first. The certificate case comes from the
// shared causes; without `trouble` those are empty, and the DNS sentence takes their place.
test('what the production name answers tells where to look', () => {
  const causes = (status: number | null, trouble?: string) =>
    releaseCauses({ url: `https://${HOSTNAME}/cart`, status, trouble } as never, false, HOSTNAME)[0]
  expect(causes(404)).toContain('no page at /cart')
  expect(causes(500)).toContain('fails at /cart in production')
  expect(causes(null, 'certificate')).toContain('still issuing the certificate')
  expect(causes(null)).toContain('doesn’t reach Vercel yet')
})
