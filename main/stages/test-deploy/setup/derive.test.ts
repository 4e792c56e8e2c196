import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../../core/config'
import type { ComposeModel } from '../../../deploy/compose/model'
import { readInside } from '../../../git'
import { localhostFixes } from '../../common/deploying/setup/services'
import { type DeriveFacts, derive, variableNeeds } from './derive'

beforeAll(() => setConfig(loadConfig({})))

const postgres = {
  image: 'postgres:16-alpine',
  environment: { POSTGRES_USER: 'shop', POSTGRES_PASSWORD: `\${DB_PASS:?}`, POSTGRES_DB: null },
}
const mysql = {
  image: 'bitnami/mysql:8',
  environment: ['MYSQL_ROOT_PASSWORD=$ROOT_PASS', `MYSQL_DATABASE=\${NAME:-shop}`],
}
const model: ComposeModel = {
  services: {
    admin: { image: 'mongo-express', ports: [{ target: 8081 }] },
    api: { build: { context: '.' }, ports: [{ target: 4000 }] },
    db: postgres,
    docs: { image: 'mongo:7' },
    cache: { image: 'valkey/valkey:8' },
    find: { image: 'getmeili/meilisearch:v1' },
    mail: { image: 'axllent/mailpit' },
    queue: { image: 'rabbitmq:3', environment: { RABBITMQ_DEFAULT_PASS: 'a b' } },
  },
}
const FROM: DeriveFacts = {
  hostname: 'shop.test.example.com',
  https: true,
  containerPort: 8080,
  model,
  set: { DB_PASS: 'p@ss' },
}
const HOST = 'shop.test.example.com'

const derivedFor = (name: string, example: string | null, from: Partial<DeriveFacts> = {}) => {
  const { values, reasons, needs } = derive([{ name, example }], { ...FROM, ...from })
  expect(needs.length).toBe(name in values ? 0 : 1)
  return name in values ? `${values[name]} (${reasons[name]})` : null
}

test.each<[string, string | null, string | null]>([
  ['NEXT_PUBLIC_SITE_URL', 'http://localhost:3000', `https://${HOST} (the test address)`],
  ['ALLOWED_HOSTS', null, `${HOST},localhost (the test address)`],
  ['CORS_ORIGIN', '*', `https://${HOST} (the test address)`],
  ['AUTH_TRUST_HOST', null, 'true (behind Plovin’s proxy)'],
  ['SMTP_FROM', 'me@example.com', `no-reply@${HOST} (the test address)`],
  ['PORT', '3000', '8080 (the container port)'],
  ['NODE_ENV', 'development', 'production (a deployed environment)'],
  ['APP_ENV', 'staging', 'staging (a deployed environment)'],
  ['SPRING_PROFILES_ACTIVE', null, 'prod (a deployed environment)'],
  // This address is listened at, not called.
  ['SERVER_HOST', '0.0.0.0', '0.0.0.0 (.env.example)'],
  [
    'DATABASE_URL',
    'postgresql://a:b@localhost:5433/shop?x=1',
    'postgresql://a:b@db:5432/shop?x=1 (the compose service db)',
  ],
  ['DATABASE_URL', null, 'postgresql://shop:p%40ss@db:5432/shop (the compose service db)'],
  ['SPRING_DATASOURCE_URL', null, 'jdbc:postgresql://db:5432/shop (the compose service db)'],
  ['DB_PASSWORD', 'secret', 'p@ss (the compose service db)'],
  ['PGDATABASE', null, 'shop (the compose service db)'],
  ['MYSQL_HOST', null, null],
  ['MONGO_URL', null, 'mongodb://docs:27017 (the compose service docs)'],
  ['REDIS_PORT', '6379', '6379 (the compose service cache)'],
  ['MEILI_URL', null, 'http://find:7700 (the compose service find)'],
  ['BROKER_URL', null, 'amqp://guest:a%20b@queue:5672 (the compose service queue)'],
  ['MAIL_HOST', 'localhost', 'mail (the compose service mail)'],
  ['API_URL', 'http://localhost:4000/v1', 'http://api:4000/v1 (the compose service api)'],
  // The visitor's browser would ask for a host called "api".
  ['VITE_API_URL', 'http://localhost:4000/v1', null],
  ['UPSTREAM', 'http://localhost:9999', null],
  ['LOG_LEVEL', 'info', 'info (.env.example)'],
  ['CITY', 'your city', null],
  ['STRIPE_SECRET_KEY', 'sk_test_123', null],
  ['OIDC_CLIENT_SECRET', null, null],
  ['S3_SECRET_KEY', null, null],
  ['ADMIN_PASSWORD', 'admin', null],
  ['DB_PASS', null, null],
])('%s with the example %j is %j', (name, example, value) => {
  const setVariables = name === 'DB_PASS' ? {} : FROM.set
  expect(derivedFor(name, example, { set: setVariables })).toBe(value)
})

test('a database of the other kind is built with its own login', () => {
  const from = { model: { services: { db: mysql } }, set: { ROOT_PASS: 'root' } }
  expect(derivedFor('DATABASE_URL', null, from)).toBe(
    'mysql://root:root@db:3306/shop (the compose service db)',
  )
  expect(derivedFor('DATABASE_URL', null, { ...from, set: {} })).toBeNull()
})

test('a secret is made once, and another computer goes on with it', () => {
  const names = ['APP_KEY', 'JWT_SECRET']
  const [first, second] = [1, 2].map(
    () =>
      derive(
        names.map(name => ({ name, example: null })),
        FROM,
      ).values,
  )
  expect(first!.APP_KEY).toMatch(/^base64:.{43}=$/)
  expect(first!.JWT_SECRET).toMatch(/^[\da-f]{64}$/)
  expect(second!.JWT_SECRET).not.toBe(first!.JWT_SECRET)

  const running = { ...first, STRIPE_KEY: 'sk_1', APP_URL: 'https://old.example.com' }
  const needs = Object.keys(running).map(name => ({ name, example: null }))
  const there = derive(needs, { ...FROM, running })
  expect(there.values).toEqual({ ...running, APP_URL: `https://${HOST}` })
  expect(derive(needs, { ...FROM, set: running })).toEqual({ values: {}, reasons: {}, needs: [] })
})

test('an example that was saved untouched is no value, and what nobody has typed follows the address and the port', () => {
  const examples = {
    SESSION_SECRET: 'changeme',
    NODE_ENV: 'development',
    APP_URL: 'http://localhost:3000',
    PORT: '3000',
    DATABASE_URL: 'postgres://u:p@localhost:5432/shop',
    ADMIN_PASSWORD: 'admin',
    LOG_LEVEL: 'info',
  }
  const needs = Object.entries(examples).map(([name, example]) => ({ name, example }))
  const first = derive(needs, { ...FROM, model: null, set: examples })
  expect(first.values).toEqual({
    NODE_ENV: 'production',
    APP_URL: `https://${HOST}`,
    PORT: '8080',
    SESSION_SECRET: expect.stringMatching(/^[\da-f]{64}$/),
  })
  expect(first.needs.map(({ name }) => name)).toEqual(['DATABASE_URL', 'ADMIN_PASSWORD'])

  const setVariables = {
    ...examples,
    ...first.values,
    DATABASE_URL: 'postgres://db.lan/shop',
    ADMIN_PASSWORD: 'x',
  }
  const moved = { ...FROM, model: null, set: setVariables, hostname: 'new.example.com', containerPort: 9000 }
  const derivedNames = Object.keys(first.values)
  expect(derive(needs, { ...moved, derivedNames })).toMatchObject({
    values: { APP_URL: 'https://new.example.com', PORT: '9000' },
    needs: [],
  })
  // A user who has typed the values knows why.
  expect(derive(needs, { ...moved, derivedNames: [] }).values).toEqual({})
})

test('what is set to this computer’s address leads to the services instead', () => {
  const env = {
    REDIS_HOST: 'localhost',
    A: 'redis://localhost',
    B: 'localhost',
    VITE_API: 'http://localhost:4000',
  }
  expect(localhostFixes(env, model)).toEqual({ REDIS_HOST: 'cache', A: 'redis://cache:6379' })
})

test('the needs are named by the examples, the one of the compose file last, and by that file itself', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'needs '))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'ops'))
  writeFileSync(join(folder, '.env.example'), 'A=1\nB="#fff"\nC=# ask Ana\n')
  writeFileSync(join(folder, 'ops', '.env.sample'), 'A=2\nD=4\n')
  const compose = `# \${NO}\nx: \${B} \${E} \${F:?needed} \${G:-1} \${H-} \${I:+x} $$\${J} $\${K} $L`
  writeFileSync(join(folder, 'ops', 'compose.yml'), compose)
  const needs = await variableNeeds(path => readInside(folder, path), 'ops/compose.yml')
  expect(needs.map(({ name, example }) => `${name}=${example}`)).toEqual([
    'A=1',
    'B=#fff',
    'C=null',
    'D=4',
    'E=null',
    'F=null',
    'J=null',
    'L=null',
  ])
})
