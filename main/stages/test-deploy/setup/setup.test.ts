import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DeploySetup } from '../../../../common/deploy-setup'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { OS } from '../../../core/platform'
import { writeSealedFile } from '../../../core/sealed-file'
import { setShell } from '../../../core/shell'
import type { DeployRoute } from '../../../deploy/records'
import { testSetup } from '../../../deploy/steps/for-tests'
import { setupFrom, viewSetup } from '../../common/deploying/setup/fields'
import type { SetupInput } from '../../common/deploying/setup/records'
import { masker, secretsOf, secretsOfCommand } from '../../common/deploying/setup/secrets'
import { addDerived, readSetup, saveSetup } from './store'

const folder = mkdtempSync(join(tmpdir(), 'setup '))
const shell = fakeShell(folder)
beforeAll(() => setShell(shell))
afterAll(() => rmSync(folder, { recursive: true }))

const STORED = testSetup({
  ports: [
    { container: 3000, host: 8080 },
    { container: 5432, host: 5432 },
  ],
  compose: { file: 'compose.yml', service: 'web' },
  env: { KEEP: 'a', OWN: 'b' },
  derived: ['KEEP', 'OWN'],
  vercel: { team: 'team_1', project: null },
})

const made = (input: SetupInput, route: DeployRoute = 'docker', stored: DeploySetup | null = STORED) => {
  try {
    return setupFrom(input, stored, route)
  } catch (error) {
    return (error as Error).message
  }
}

const FIRST =
  'Ports: the first row is the port the app listens on inside the container, a number from 1 to 65535.'
const PORT = 'The container port is a number from 1 to 65535.'
const BESIDE =
  'Ports: give the first row (the app’s) a host port too — the other ports are published only next to a fixed one.'

test.each<[SetupInput, number | string, string?]>([
  [{ ports: '3000→8080, 5432:5432' }, 3000, '3000:8080 5432:5432'],
  [{ ports: '4000' }, 4000, ''],
  [
    {
      ports: [
        { container: '4000', host: '' },
        { container: '', host: '' },
      ],
    },
    4000,
    '',
  ],
  [{ ports: [{ container: 4000, host: 80 }] }, 4000, '4000:80'],
  [{ ports: '3000 5432→5432' }, BESIDE],
  [{ ports: 'web→80' }, FIRST],
  [{ ports: '3000→' }, 'Ports: the host port for 3000 is a number from 1 to 65535.'],
  [{ ports: Array.from({ length: 11 }, (_, at) => `${at + 1}→${at + 1}`).join() }, 'Ports: up to 10 ports.'],
  [{}, 3000, '3000:8080 5432:5432'],
  [{ containerPort: 4000 }, 4000, '4000:8080 5432:5432'],
  [{ containerPort: 5432 }, 'Ports: container port 5432 is listed twice.'],
  [{ containerPort: '' }, PORT],
  [{ ports: null }, 3000, ''],
  [{ hostPorts: '8081' }, 3000, '3000:8081'],
  [{ hostPorts: '' }, 3000, ''],
])('with %j the application listens on %j and has the ports %j', (input, port, pairs) => {
  const setup = made(input)
  if (typeof setup === 'string') {
    expect(setup).toBe(port)
  } else {
    expect(setup.containerPort).toBe(port)
    expect(setup.ports?.map(({ container, host }) => `${container}:${host}`).join(' ')).toBe(pairs)
  }
})

test.each<[SetupInput, Partial<DeploySetup> | string]>([
  [{ hostname: ' https://Shop.Example.com./cart ' }, { hostname: 'shop.example.com' }],
  [{ hostname: 'shop' }, 'Enter the test address as a full host name, like shop-test.example.com.'],
  [
    { forwardHost: '10.0.0.5', dnsTarget: '' },
    { forwardHost: '10.0.0.5', dnsTarget: null },
  ],
  [{ dnsTarget: 'shop' }, 'DNS target: enter a host name or an IP address.'],
  [{ smokePaths: ['login', ' ', '/a?b=1'] }, { smokePaths: ['/login', '/a?b=1'] }],
  [{ smokePaths: ['/a b'] }, 'Smoke paths look like /, /login or /health.'],
  [{ smokePaths: ['//a'] }, 'Smoke paths look like /, /login or /health.'],
  [{ dockerfile: './ops/Dockerfile' }, { dockerfile: 'ops/Dockerfile' }],
  [{ dockerfile: 'a/../../b' }, 'The Dockerfile path is relative to the repository.'],
  [{ composeFile: './docker-compose.yml' }, { compose: { file: 'docker-compose.yml', service: 'web' } }],
  [{ composeFile: '' }, { compose: null }],
  [{ composeFile: 'a.yml', composeService: ' ' }, 'Pick the service the test address routes to.'],
  [{ composeService: '-x' }, '“-x” isn’t a compose service name.'],
  [{ env: 'KEEP=a\nOWN=c\nNEW=1' }, { env: { KEEP: 'a', OWN: 'c', NEW: '1' }, derived: ['KEEP'] }],
  [
    { env: 'NEW=1', envMerge: true },
    { env: { KEEP: 'a', OWN: 'b', NEW: '1' }, derived: ['KEEP', 'OWN'] },
  ],
  [{ env: { NEW: 'a # "b"' } }, { env: { NEW: 'a # "b"' }, derived: [] }],
  [{ env: { NEW: 'a\nB=1' } }, 'NEW: values must fit on one line.'],
  [{ vercelProject: 'Shop' }, { vercel: { team: 'team_1', project: 'shop' } }],
  [{ githubActionsWorkflow: '.github/workflows/deploy.yml' }, { githubActions: { workflow: 'deploy.yml' } }],
  [{ githubActionsWorkflow: '../deploy' }, 'The workflow is a file name like deploy.yml.'],
  [{ extraHosts: 'db' }, 'Extra hosts: “db” looks like hostname:ip (or hostname:host-gateway).'],
])('%j makes %j, and everything else stays', (input, changes) => {
  const stays = made({}) as DeploySetup
  expect(stays).toMatchObject(STORED)
  expect(made(input)).toEqual(typeof changes === 'string' ? changes : { ...stays, ...changes })
})

test('a service that hosts the product needs neither an address nor a port', () => {
  expect(made({}, 'vercel', null)).toMatchObject({ hostname: '', containerPort: 3000, smokePaths: ['/'] })
  expect(made({ hostname: 'shop.example.com' }, 'docker', null)).toBe(PORT)
})

const INPUT = { hostname: 'shop.example.com', containerPort: 3000, env: 'TOKEN=hunter2\nA=1' }
const dataOf = <T>(result: { ok: boolean; data?: T }) => result.data

test('a setup is kept sealed, and one that can’t be opened now is never replaced', async () => {
  expect(await readSetup('p/1')).toEqual({ ok: true, data: null })
  expect(await addDerived('p/1', { B: '2' })).toEqual({ ok: true, data: null })
  const [saved, grown] = await Promise.all([
    saveSetup('p/1', INPUT, 'docker'),
    addDerived('p/1', { A: '9', B: '2', C: '', 'D-E': '1', F: 'a\nb' }),
  ])
  expect(dataOf(saved)?.env).toEqual({ TOKEN: 'hunter2', A: '1' })
  expect(dataOf(grown)).toMatchObject({ env: { TOKEN: 'hunter2', A: '1', B: '2' }, derived: ['B'] })
  expect(readdirSync(join(folder, 'stage08'))).toEqual(['p_1.env.bin'])
  expect(readFileSync(join(folder, 'stage08/p_1.env.bin'), 'utf8')).not.toContain('hunter2')
  expect(JSON.stringify(viewSetup(dataOf(grown)!))).not.toContain('hunter2')

  const { available } = shell.keyStore
  shell.keyStore.available = async () => false
  const message = `The setup can’t be opened: Encrypted storage (${OS.keychain}) is locked.`
  for (const answer of [readSetup('p/1'), saveSetup('p/1', INPUT, 'docker'), addDerived('p/1', { X: '1' })]) {
    expect(await answer).toMatchObject({ ok: false, error: { message } })
  }
  shell.keyStore.available = available
  expect(await readSetup('p/1')).toEqual(grown)

  const refused = await saveSetup('p/1', { containerPort: 0 }, 'docker')
  expect(refused).toMatchObject({ ok: false, error: { code: 'validation_failed', message: PORT } })
  expect(await readSetup('p/1')).toEqual(grown)
})

test('a setup of an earlier version is read as it was meant', async () => {
  await writeSealedFile('stage08/old.env.bin', { ...testSetup(), buildOn: 'mac', hostPorts: [8080, 8081] })
  expect(dataOf(await readSetup('old'))).toMatchObject({
    buildOn: 'local',
    ports: [{ container: 3000, host: 8080 }],
  })
})

test('only what nobody may know is hidden, in every form that a log has it in', () => {
  const setup = testSetup({
    ports: [{ container: 3000, host: 80_801_234 }],
    env: {
      PORT: '3000',
      DEBUG: 'true',
      NODE_ENV: 'production',
      BUILD: '20260101',
      PIN_TOKEN: '3000',
      APP_URL: 'https://shop.test.example.com/cart',
      POSTGRES_PASSWORD: 'postgres',
      CITY: 'Rome',
      QUEUE: 'amqp://queue:5672',
      JWT_SECRET: 'generated',
      GREETING: 'say "hi" & bye',
      KEY_TOKEN: 'k3y!',
      DATABASE_URL: 'postgres://shop:p%40ss@db/shop',
    },
    derived: ['QUEUE', 'JWT_SECRET', 'DATABASE_URL'],
  })
  expect(secretsOf(setup)).toEqual(['generated', 'say "hi" & bye', 'k3y!', 'p%40ss', 'p@ss'])
  const mask = masker(secretsOf(setup))
  const log = [
    'PORT=3000 true production postgres amqp://queue:5672 https://shop.test.example.com/cart 20260101',
    'say "hi" & bye',
    JSON.stringify({ text: 'say "hi" & bye' }),
    `/?q=${encodeURIComponent('say "hi" & bye')}&q=say+%22hi%22+%26+bye`,
    'postgres://shop:p%40ss@db/shop refused p@ss, k3y!generated',
  ]
  expect(log.map(mask)).toEqual([
    log[0],
    '«secret»',
    '{"text":"«secret»"}',
    '/?q=«secret»&q=«secret»',
    'postgres://shop:«secret»@db/shop refused «secret», «secret»«secret»',
  ])
  const key = '-----BEGIN PRIVATE KEY-----\r\nMIIEvQIBADANBgkq\r\n-----END PRIVATE KEY-----'
  expect(masker([key])('MIIEvQIBADANBgkq')).toBe('«secret»')
  expect(masker([])('3000')).toBe('3000')
})

test.each([
  ['npm run migrate -- --env production', []],
  ['PGPASSWORD=hunter2 psql -f up.sql', ['hunter2']],
  [
    `export DB_PASSWORD='two words'; migrate --token "k3y!" --password-file /run/it`,
    ['two words', 'k3y!', '/run/it'],
  ],
  ['migrate postgres://shop:p%40ss@db/shop?ssl=1 && echo $DB_PASSWORD done', ['p%40ss', 'p@ss']],
  ['PASSWORD=$DB_PASSWORD migrate --password --force', []],
])('%s has the secrets %j', (command, secrets) => {
  expect(secretsOfCommand(command)).toEqual(secrets)
})
