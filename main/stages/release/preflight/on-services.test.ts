/*
 * Runs the Vercel and GitHub Actions checks against one shared record, in which v1 went out
 * through Vercel. Both tests await `published()` first, and vary the record by spreading it into a
 * copy, so neither depends on the other's changes.
 */
import { expect, test } from 'vitest'
import { published } from '../../../deploy/publish/for-tests'
import { entryFor, memory, release } from '../for-tests'
import { actionsChecks, vercelChecks } from './on-services'

const v1 = release('v1', { route: 'vercel' })
const entry = entryFor(v1)
/**
 * `rollbackOnVercel` goes by `deploymentId`: without one, it would describe v1 as released with
 * Docker.
 */
const vercel = {
  teamId: null,
  team: 'acme',
  project: 'shop',
  projectId: null,
  deploymentId: 'dpl_1',
  url: 'shop-1.vercel.app',
  inspectorUrl: null,
  alias: null,
}
/**
 * Entries are looked up by deployment id; without this one, `rollback_target_kept` would be left
 * out.
 */
const record = memory({
  tools: ['vercel'],
  deployments: [v1],
  entries: { [v1.id]: { ...entry, plan: { ...entry.plan, vercel } } },
})

test('a release onto Vercel builds the commit that was tested, with the grant of this computer', async () => {
  await published()
  expect(await vercelChecks(record)).toMatchObject({
    image_signed_scanned: { passed: false, detail: expect.stringContaining('doesn’t know the commit') },
    cloudflare_token_valid: {
      passed: true,
      detail: 'Cloudflare isn’t on this stage: shop.example.com → cname.vercel-dns.com is up to your DNS',
    },
    dns_tunnel_ready: { passed: false, toolId: 'vercel' },
    rollback_target_kept: { passed: true, detail: expect.stringContaining('v1 is live') },
  })
  // Ten hex digits fit the accepted 7 to 40, and the text shows the first seven: `abcdef1`.
  const image = { ...record.image!, commit: 'abcdef1234' }
  const { image_signed_scanned: commit } = await vercelChecks({ ...record, image })
  expect(commit?.detail).toBe('v9 passed the test environment · Vercel builds commit abcdef1 for production')
})

test('a release through the repository’s workflow needs GitHub to be connected', async () => {
  // Nobody is signed in to the services either.
  await published()
  // With `cloudflare` among the tools, `cloudflareCheck` asks `cloudflareItem` instead of leaving
  // DNS to the user.
  expect(
    await actionsChecks({ ...record, stage: { ...record.stage, tools: ['github_actions', 'cloudflare'] } }),
  ).toMatchObject({
    cloudflare_token_valid: { passed: true, detail: expect.stringContaining('answers with the grant') },
    dns_tunnel_ready: { passed: false, toolId: 'github_actions' },
  })
})
