// All fields of a deployment's setup, on their way from the test deployment to production and back.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DeploySetup } from '../../../../../common/deploy-setup'
import { fakeShell } from '../../../../core/for-tests/fake-shell'
import { setShell } from '../../../../core/shell'
import type { DeployRoute } from '../../../../deploy/records'
import { must } from '../../../../session/for-tests'
import { newEntry, rollbackEntry, setupOf } from '../../../release/drive/plan'
import { memory, release, testProduction } from '../../../release/for-tests'
import { placeConfig } from '../../../release/record/load'
import { eventChunk, eventIn } from '../../../release/record/log'
import { setupForSteps } from '../../../release/setup/for-steps'
import { setupMarks } from '../../../test-deploy/record/marks'
import { readSetup, saveSetup } from '../../../test-deploy/setup/store'
import { parseLine } from '../../log'
import { markOf } from './fields'

/**
 * Sends a setup with every field filled on the whole round trip, and pins the digests that decide
 * what is deployed anew. WHOLE is saved and read, merged with production's own values, turned into
 * a release's entry, written as a log line, and read back for a rollback. The other tests skip the
 * store: they compute marks straight from a setup, or read an entry written by hand.
 */
const userData = mkdtempSync(join(tmpdir(), 'fields '))
beforeAll(() => setShell(fakeShell(userData)))
afterAll(() => rmSync(userData, { recursive: true }))

/** Only what the first version of the application had. */
const OLDEST: DeploySetup = {
  hostname: 'shop.test.example.com',
  containerPort: 3000,
  proxied: false,
  smokePaths: ['/'],
  dockerfile: null,
  env: {},
}
/** What was there when the marks below were written down. Nothing is added here. */
const OLDER = {
  hostname: 'other.test.example.com',
  containerPort: 4000,
  forwardHost: '10.0.0.5',
  proxied: true,
  dnsTarget: 'proxy.example.com',
  smokePaths: ['/', '/health'],
  dockerfile: 'ops/Dockerfile',
  compose: { file: 'compose.yml', service: 'web' },
  env: { B: '2', A: '1' },
  derived: ['A'],
  former: ['hunter2!'],
  buildOn: 'local' as const,
  ports: [{ container: 4000, host: 8080 }],
  extraHosts: ['db:10.0.0.9'],
  vercel: { team: 'team_1', project: 'shop' },
  githubActions: { workflow: 'deploy.yml' },
}
/** No field has its usual value. A new one gets another here, and is tested with that. */
const WHOLE: Required<DeploySetup> = { ...OLDER }

test('every field is saved, goes to production, and is there again on the way back', async () => {
  const { compose, vercel, githubActions } = WHOLE
  // The readers take these from flat fields, and ignore the nested `compose`, `vercel` and
  // `githubActions` that come along.
  const input = {
    ...WHOLE,
    composeFile: compose?.file,
    composeService: compose?.service,
    vercelTeam: vercel.team,
    vercelProject: vercel.project,
    githubActionsWorkflow: githubActions.workflow,
  }

  must(await saveSetup('p', input, 'docker'))
  // Sending nothing must keep all that is stored. A reader that falls back to its usual value
  // instead would pass the first save and fail here.
  must(await saveSetup('p', {}, 'docker'))
  const testSetup = must(await readSetup('p'))
  // `derived` is empty although the input names A: it is worked out from the stored setup alone,
  // and there was none at the first save. No secret was replaced, so there are no former ones.
  expect(testSetup).toEqual({ ...WHOLE, derived: [], former: undefined })

  /** What production has of its own. */
  const own = {
    hostname: 'shop.example.com',
    dnsTarget: '10.0.0.7',
    proxied: false,
    smokePaths: ['/up'],
    extraHosts: ['db:10.0.0.10'],
    ports: [{ container: 5000, host: 9000 }],
    containerPort: 5000,
  }
  const record = memory({ testSetup, setup: testProduction(own) })

  placeConfig(record)
  const released = setupForSteps(record)
  // Production's own values win over those of the test environment: `containerPort` is 5000 here,
  // not 4000.
  expect(released).toEqual({ ...WHOLE, ...own, compose: null, derived: [], former: [] })

  const v1 = release('v1')
  const entry = newEntry(record, v1, { version: 'v1', image: 'acme/shop:v1', sha: null })
  // The entry passes through text, so that a field lost in writing or parsing is missing in
  // `back`.
  const { text, ts } = eventChunk({ type: 'release', deploymentId: v1.id, entry })
  const back = setupOf(rollbackEntry(entryIn(text, ts), 'dep_v2', null))
  // The way back takes the variables from the host, where the release has left them.
  expect(markOf({ ...back, env: released.env }, 'container')).toBe(markOf(released, 'container'))
  // The container's mark doesn't depend on `hostname`, `dnsTarget`, `proxied` or `smokePaths`, so
  // they need a check of their own.
  expect(back).toMatchObject(own)
})

/**
 * The default time serves entries written by hand, which bring none.
 */
function entryIn(text: string, ts = '2026-01-01T00:00:00.000001Z') {
  const event = eventIn(parseLine(text, ts)!)
  if (event?.type !== 'release') throw new Error('It can’t be read.')
  return event.entry
}

test('another value of a field is noticed, but for those that change nothing that runs', () => {
  // Both routes are needed: `vercel` and `githubActions` count only for the "service" part, which
  // belongs to hosted products.
  const marks = (setup: DeploySetup) =>
    JSON.stringify([setupMarks(setup, 'docker'), setupMarks(setup, 'vercel')])
  const names = Object.keys(WHOLE) as (keyof DeploySetup)[]
  // One field at a time differs from OLDEST. That one has no compose file, or else `dockerfile`
  // would count as null both times and seem to change nothing.
  const unnoticed = names.filter(name => marks({ ...OLDEST, [name]: WHOLE[name] }) === marks(OLDEST))
  // The order is that of the keys in WHOLE. A new field without marks turns up here, and has to be
  // added knowingly.
  expect(unnoticed).toEqual(['derived', 'former', 'buildOn'])
})

// What follows is in logs and on hosts already: it has to be understood for ever.

test.each<[string, DeploySetup, DeployRoute, string]>([
  ['the oldest setup', OLDEST, 'docker', '96e18110a0b2 13510d1816b0 0d7f20f8fa23 5aa47d4f8185 8068ee95affd'],
  ['a stack', OLDER, 'docker', '851dbdf56211 61098c7a67f6 460f1d700b5a 55d09e4de714 586cd65b3180'],
  [
    'a single container',
    { ...OLDER, compose: null },
    'docker',
    '55507913319f baf2305958f3 460f1d700b5a 55d09e4de714 586cd65b3180',
  ],
  ['a product on Vercel', OLDER, 'vercel', '6e12115e7604  460f1d700b5a 55d09e4de714 586cd65b3180'],
])(
  '%s has the marks that it has always had: with others, it would be deployed anew',
  (_, setup, route, marks) => {
    const { build, container, proxy, dns, smoke } = setupMarks(setup, route)
    // `join` writes nothing for null or undefined, so a missing container mark leaves two spaces
    // in a row, as in the row for Vercel.
    expect([build, container, proxy, dns, smoke].join(' ')).toBe(marks)
  },
)

test('a release of earlier is read, so that it can be gone back to', () => {
  // Some keys, like `dnsTargetFrom` and `autoHostPorts`, have no field in the table, and reading
  // must put up with them.
  const config =
    '{"hostname":"shop.example.com","dnsTarget":"proxy.example.com","dnsTargetFrom":"proxy","defaultDnsTarget":"proxy.example.com","proxied":false,"smokePaths":["/"],"migrationCommand":null,"extraHosts":["db:10.0.0.9"],"containerPort":3000,"ports":[{"container":3000,"host":9000}],"autoHostPorts":[24224,24225]}'
  const plan =
    '{"previous":null,"proxyId":null,"hostPort":null,"changes":[],"compose":null,"dockerfile":"","deploymentId":"dep_v1","route":"docker","sha":null,"version":"v1","image":"acme/shop:v1","hostname":"shop.example.com","platform":"","container":"plovin-shop-production-v1","containerPort":3000,"https":false,"forwardHost":"10.0.0.5","host":"ana@10.0.0.5"}'
  const applied = '{"env":"103e6979b9d83af5","names":[],"extraHosts":["db:10.0.0.9"],"mapping":null}'
  const entry = `{"plan":${plan},"config":${config},"applied":${applied},"redeploy":false,"called":null}`
  // Not made with `eventChunk`: what is written today would follow a change of the format, and
  // this text must not.
  const text = `plovin:event {"type":"release","deploymentId":"dep_v1","entry":${entry}}`
  expect(setupOf(entryIn(text))).toMatchObject({ containerPort: 3000, extraHosts: ['db:10.0.0.9'] })
})
