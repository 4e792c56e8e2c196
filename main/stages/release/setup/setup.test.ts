/*
 * Follows the setup of production from the dialog to a release. `setupFrom` refuses what is typed
 * or returns the setup to store, `resolveConfig` fills its gaps from the test environment and the
 * tools, and `productionVariables` adapts the variables. The later tests cover fingerprints,
 * stores that both environments would use, and whether a release may go on. Setups pass from call
 * to call as values, without being saved.
 */
import { expect, test } from 'vitest'
import {
  productionForm,
  productionInput,
} from '../../../../renderer/stage-screens/release/setup/production-form'
import { testSetup } from '../../../deploy/steps/for-tests'
import { entryFor, memory, release, testProduction } from '../for-tests'
import { placeConfig } from '../record/load'
import type { ProductionSetup, ProductionSetupInput } from '../records'
import { sharedStores } from './changes'
import { isAsConfirmed, isFromHere } from './confirmed'
import { runtimeFingerprint } from './fingerprint'
import { setupFrom } from './input'
import { type Fallbacks, resolveConfig } from './resolve'
import { productionVariables } from './variables'

/**
 * Host port 8080 is taken here so that the case “3000→8080” below collides with it.
 */
const TEST = testSetup({ ports: [{ container: 3000, host: 8080 }] })
const hostname = 'shop.example.com'
const fromInput = (input: Partial<ProductionSetupInput>, stored = testProduction()) =>
  setupFrom({ hostname, ...input }, stored, TEST)

// Eleven paths are cut to ten, not refused. The command is measured after trimming, so 302
// characters count as 300. A row without a host port publishes nothing but still gives the
// container port. A is both typed and in `envRemove`: removing touches stored variables, and typed
// ones are laid over them afterwards, so the new A stays.
test.each<[Partial<ProductionSetupInput>, object]>([
  [{ hostname: ' Shop.Example.com. ' }, { hostname }],
  [{ hostname: 'localhost' }, { hostname: 'localhost' }],
  [{ smokePaths: '/a /b, /c' }, { smokePaths: ['/a', '/b', '/c'] }],
  [{ smokePaths: Array.from({ length: 11 }, (_, at) => `/${at}`) }, { smokePaths: { length: 10 } }],
  [{ migrationCommand: ` ${'m'.repeat(300)} ` }, { migrationCommand: 'm'.repeat(300) }],
  [{ proxied: 'yes' as unknown as boolean }, { proxied: false }],
  [{ ports: [{ container: '4000', host: '' }] }, { ports: [], containerPort: 4000 }],
  [{ ports: '4000→9000, 4001:9001' }, { ports: { length: 2 }, containerPort: 4000 }],
  [{ env: 'A=new\nB=2', envRemove: ['A', 'C'] }, { env: { A: 'new', B: '2' } }],
])('%j is taken', (input, expected) => {
  expect(fromInput(input, testProduction({ env: { A: 'old', C: '3' } }))).toMatchObject(expected)
})

// An IP address is a valid place but no public name, hence its own message. URLs read “/\” like
// “//”, so both paths would lead to another host. The pattern for “B C=secret” ends after the
// name, which keeps the value out of the message.
test.each<[Partial<ProductionSetupInput>, RegExp]>([
  [{ hostname: '10.0.0.5' }, /^Production address: enter the public name/],
  [{ hostname: 'shop test' }, /^Production address: enter a host name or an IP address\.$/],
  [{ hostname: 'SHOP.test.example.com' }, /must differ from the test environment’s/],
  [{ smokePaths: 'login' }, /“login” must start with \//],
  [{ smokePaths: '//evil.example' }, /must start with/],
  [{ smokePaths: ['/\\evil.example'] }, /must start with/],
  [{ migrationCommand: 'm'.repeat(301) }, /under 300 characters/],
  [
    {
      ports: [
        { container: 3000, host: '' },
        { container: 1, host: 2 },
      ],
    },
    /give the app’s row/,
  ],
  [{ ports: '3000→8080' }, /host port 8080 is the test environment’s/],
  [{ env: 'A=1\nB C=secret' }, /^Production variables, line 2: “B C” isn’t a valid name\.$/],
  [
    { env: Array.from({ length: 200 }, (_, at) => `V${at}=`).join('\n') },
    /^Production variables: up to 200\.$/,
  ],
  [{ dnsTarget: 'a b' }, /^DNS target: enter/],
])('%j is refused', (input, message) => {
  // KEPT is stored and not removed, so the 200 typed variables make 201 with it, one above the
  // limit.
  expect(() => fromInput(input, testProduction({ env: { KEPT: '' } }))).toThrow(message)
})

test('what the dialog leaves out keeps its value', () => {
  const stored = testProduction({
    dnsTarget: 'proxy.example.com',
    proxied: true,
    smokePaths: ['/up'],
    migrationCommand: 'migrate',
    extraHosts: ['db:10.0.0.9'],
    ports: [{ container: 3000, host: 9000 }],
    containerPort: 3000,
  })
  // The container port stays even where it equals the test environment's, because a stored port
  // row makes it production's own.
  expect(fromInput({}, stored)).toEqual(stored)
  expect(fromInput({ ports: '' }, stored)).toMatchObject({ ports: [], containerPort: null })
})

test('what production has from the test environment follows it, however often the dialog is saved', () => {
  const from: Fallbacks = { proxyHost: 'npm.lan', dockerHost: null, autoHostPorts: [24_000, 24_001] }
  const test = testSetup({ smokePaths: ['/up'], containerPort: 4000 })
  let stored: ProductionSetup | null = null
  // The first round starts without a setup. From the second on, the form sends the inherited /up
  // and 4000 back. `setupFrom` must store them as [] and null, or production would keep them when
  // the test environment changes.
  for (let time = 0; time < 3; time++) {
    const form = { ...productionForm(resolveConfig(stored, test, from, 'docker')), hostname }
    stored = setupFrom(productionInput(form, 'docker'), stored, test)
  }
  const later = testSetup({ smokePaths: ['/ready'], containerPort: 5000 })
  const now = resolveConfig(stored, later, from, 'docker')
  expect(now).toMatchObject({ smokePaths: ['/ready'], containerPort: 5000, dnsTarget: 'npm.lan' })
  // What somebody has typed stays.
  const form = { ...productionForm(now), smokePaths: '/up' }
  const own = setupFrom(productionInput(form, 'docker'), stored, later)
  // Now the typed path equals the test environment's again. It stays nevertheless, since `own`
  // already has paths, and `followsTest` drops a value just when production had none before.
  expect(setupFrom(productionInput(form, 'docker'), own, test).smokePaths).toEqual(['/up'])
})

test('production takes from the test environment and from the tools what it doesn’t decide itself', () => {
  const fallbacks: Fallbacks = {
    proxyHost: 'npm.lan',
    dockerHost: '10.0.0.5',
    autoHostPorts: [24_000, 24_001],
  }
  const none = { ...fallbacks, proxyHost: null, dockerHost: null }
  const setup = testProduction({ migrationCommand: 'migrate', proxied: true })
  const docker = (dnsTarget: string | null, from = fallbacks) =>
    resolveConfig({ ...setup, dnsTarget }, testSetup(), from, 'docker')
  expect(docker(null)).toMatchObject({
    dnsTarget: 'npm.lan',
    dnsTargetFrom: 'proxy',
    smokePaths: ['/'],
    containerPort: 3000,
    migrationCommand: 'migrate',
    proxied: true,
  })
  expect(docker('1.2.3.4')).toMatchObject({ dnsTargetFrom: 'setup', defaultDnsTarget: 'npm.lan' })
  expect(docker(null, none)).toBeNull()
  // Vercel brings its own DNS target, so no tool need be known. The stored `proxied` and migration
  // command have no effect outside the Docker route.
  expect(resolveConfig(setup, null, none, 'vercel')).toMatchObject({
    dnsTargetFrom: 'route',
    proxied: false,
    migrationCommand: null,
    containerPort: 3000,
  })
  expect(resolveConfig(setup, null, none, 'github_actions')).toMatchObject({ dnsTarget: 'github-actions' })
})

const sides = (https: boolean, port: number | null = 4000) => ({
  test: { hostname: 'shop.test.example.com', containerPort: 3000 },
  production: { hostname, containerPort: port, https },
})

// Null means that the value stays. A dot may stand before the address, as in img., but a hyphen
// before it or .br after it makes another name. ' Staging' is compared trimmed, in any case and as
// a whole, which leaves staging-2 alone. PORT changes when it equals the test container's 3000.
test.each([
  ['URL', 'http://Shop.test.example.com/a?b', `https://${hostname}/a?b`],
  ['HOSTS', 'shop.test.example.com,localhost', `${hostname},localhost`],
  ['CDN', 'https://img.shop.test.example.com', `https://img.${hostname}`],
  ['OTHER', 'my-shop.test.example.com shop.test.example.com.br', null],
  ['NODE_ENV', ' Staging', 'production'],
  ['ASPNETCORE_ENVIRONMENT', 'test', 'Production'],
  ['NODE_ENV', 'staging-2', null],
  ['PORT', '3000', '4000'],
  ['PORT', '8080', null],
])('%s=%s becomes %s in production', (name, value, expected) => {
  expect(productionVariables({ [name]: value }, sides(true), {}).env[name]).toBe(expected ?? value)
})

test('production’s own variables win, and what was changed is told without any value', () => {
  const given = { APP_URL: 'https://shop.test.example.com', NODE_ENV: 'test', PORT: '3000', KEY: 'hunter2!' }
  const made = productionVariables(given, sides(false), { KEY: 'better' })
  // KEY is named without its value, since these lines go to the log. APP_URL keeps its https
  // although `https` is false here.
  expect(made).toEqual({
    env: { APP_URL: `https://${hostname}`, NODE_ENV: 'production', PORT: '4000', KEY: 'better' },
    inherited: ['APP_URL', 'NODE_ENV', 'PORT'],
    adapted: [
      `APP_URL: the test address (shop.test.example.com) → ${hostname}.`,
      'NODE_ENV test → production (production runs as production).',
      'PORT 3000 → 4000 (the app’s container port in the production setup).',
    ],
    changes: ['KEY: the production setup’s.', ...made.adapted],
  })
  expect(productionVariables(given, sides(false, null), {}).env.PORT).toBe('3000')
})

test('the same variables have the same fingerprint in any order', () => {
  const fingerprint = runtimeFingerprint({ A: '1', B: '2' }, ['a:1.1.1.1', 'b:2.2.2.2'])
  expect(fingerprint).toMatch(/^[\da-f]{16}$/)
  expect(runtimeFingerprint({ B: '2', A: '1' }, ['b:2.2.2.2', 'a:1.1.1.1'])).toBe(fingerprint)
  // One changed value has to show, or a release would pass as confirmed with variables it wasn't
  // confirmed with.
  expect(runtimeFingerprint({ A: '1', B: '3' })).not.toBe(runtimeFingerprint({ A: '1', B: '2' }))
})

// For a database, server and name count together: user, query and the jdbc: prefix make no
// difference, while /live on the same server is another store. APP_URL doesn't count, though it
// has the same host and path.
test.each([
  [{ DATABASE_URL: 'postgres://a:b@db.lan/shop?x=1' }, true],
  [{ URL: 'jdbc:postgresql://DB.lan/shop' }, true],
  [{ DATABASE_URL: 'postgres://a:b@db.lan/live' }, false],
  [{ REDIS_HOST: 'cache.lan' }, true],
  [{ DB_HOST: 'db.lan', DB_NAME: 'shop' }, true],
  [{ DB_HOST: 'db.lan', DB_NAME: 'live' }, false],
  [{ SMTP_HOST: 'mail.lan', APP_URL: 'https://db.lan/shop' }, false],
])('whether %j leads to a store of the test environment: %s', (env, expected) => {
  const test = {
    DATABASE_URL: 'postgresql://c:d@db.lan/shop',
    REDIS_HOST: 'cache.lan',
    SMTP_HOST: 'mail.lan',
    DB_HOST: 'db.lan',
    DB_NAME: 'shop',
    APP_URL: 'https://db.lan/shop',
  }
  expect(sharedStores(test, env as Record<string, string>).length > 0).toBe(expected)
})

test('a release goes on with the setup that it was confirmed with, or with what its own computer has made of that', () => {
  const v1 = release('v1', { result: 'failed' })
  // The test environment has no variables in these records, so production's own are the whole set,
  // and a fingerprint of KEY alone can match.
  const applied = { env: runtimeFingerprint({ KEY: 'one' }), names: ['KEY'], extraHosts: [], mapping: null }
  const record = (env: Record<string, string>, hostname = 'shop.example.com', begunHere: string[] = []) => {
    const known = memory({
      deployments: [v1],
      entries: { [v1.id]: { ...entryFor(v1), applied } },
      begunHere,
      testSetup: testSetup({ env: {} }),
      setup: testProduction({ hostname, env }),
    })
    // `config` is worked out from the setup, so it is placed once the setup is in the record, as
    // in `saveSetup`.
    placeConfig(known)
    return known
  }
  expect(isAsConfirmed(record({ KEY: 'one' }), v1)).toBe(true)
  expect(isAsConfirmed(record({ KEY: 'two' }), v1)).toBe(false)
  expect(isAsConfirmed(record({}), v1)).toBe(false)
  expect(isAsConfirmed(record({ KEY: 'one' }, 'other.example.com'), v1)).toBe(false)
  // Both the variable and the address differ, but v1 was begun on this computer, and that decides.
  expect(isAsConfirmed(record({ KEY: 'two' }, 'other.example.com', [v1.id]), v1)).toBe(true)

  const live = { deployment: release('back', { rollbackTargetDeploymentId: v1.id }), entry: entryFor(v1) }
  expect(isFromHere(record({}), live)).toBe(false)
  // `begunHere` names v1, not the rollback that points back to it, and that suffices.
  expect(isFromHere(record({}, undefined, [v1.id]), live)).toBe(true)
})
