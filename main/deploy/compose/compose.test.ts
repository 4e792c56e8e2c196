import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { programDoubles } from '../../../test/doubles/programs'
import { loadConfig, setConfig } from '../../core/config'
import { storedIn } from '../host/stored-paths'
import { checkIncluded } from './bounds'
import { buildSources } from './build-sources'
import { composeFacts } from './facts'
import { forHost } from './for-host'
import { type HostTarget, hostPaths } from './host-records'
import { type ComposeModel, resolveCompose } from './model'
import { packFiles } from './pack-files'
import { parsePs } from './ps'
import { defaultEnvFile, touchMissingEnvFiles } from './repository-files'

let repo: string
const write = (path: string, text = '') => {
  mkdirSync(dirname(join(repo, path)), { recursive: true })
  writeFileSync(join(repo, path), text)
}

beforeEach(() => {
  // As Compose may name it: by its place behind a link.
  const folder = mkdtempSync(join(tmpdir(), 'compose-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'real'))
  repo = join(folder, 'link')
  symlinkSync(join(folder, 'real'), repo, 'dir')
})

describe('on a host', () => {
  const paths = hostPaths('/home/ana', 'shop', 'shop-1', '1')
  const target = (over: Partial<HostTarget> = {}): HostTarget => ({
    service: 'web',
    project: 'shop',
    network: 'shop',
    images: { web: 'acme/shop:1' },
    container: 'shop-1',
    hostPort: 20_000,
    containerPort: 3000,
    setup: null,
    paths,
    declared: [],
    labels: { version: '1' },
    stackLabels: { stack: 'p' },
    ...over,
  })
  const bind = (source: string, to: string) => ({ type: 'bind', source: join(repo, source), target: to })

  test('the routed service runs by itself, and the others have what it shares with them', () => {
    write('src/index.js')
    write('kept/.gitkeep')
    write('conf/db.conf')
    write('.env')
    const model: ComposeModel = {
      services: {
        web: {
          build: { context: repo },
          ports: ['80:3000'],
          depends_on: { db: { condition: 'service_healthy' }, cache: {} },
          links: ['db'],
          deploy: { replicas: 3 },
          volumes: [
            bind('src', '/src'),
            bind('kept', '/kept'),
            { type: 'volume', source: 'uploads', target: '/uploads' },
            { type: 'bind', source: '/root/notes', target: '/notes' },
          ],
          env_file: [{ path: join(repo, '.env') }, { path: join(repo, 'missing.env') }],
        },
        db: {
          image: 'postgres',
          container_name: 'db',
          ports: [{ target: 5432 }],
          networks: { back: { aliases: ['database'] } },
          depends_on: { web: {} },
          labels: ['own=a=b'],
          env_file: [{ path: join(repo, 'optional.env'), required: false }],
          volumes: [
            { type: 'volume', source: 'data', target: '/data' },
            { type: 'volume', source: 'backups', target: '/backups' },
            bind('conf', '/conf'),
            bind('dumps', '/dumps'),
            { type: 'bind', source: '/etc/ssl', target: '/ssl' },
          ],
        },
        cache: { image: 'redis', network_mode: 'host' },
      },
      volumes: {
        data: { name: 'somebody’s' },
        backups: { name: 'nas', external: true },
        uploads: { driver: 'local' },
      },
    }
    const { stack, web, uploads, volumes, waits, notes } = forHost(model, repo, target())
    expect(JSON.parse(JSON.stringify(web))).toEqual({
      services: {
        web: {
          image: 'acme/shop:1',
          pull_policy: 'never',
          container_name: 'shop-1',
          ports: [{ target: 3000, published: '20000', protocol: 'tcp' }],
          networks: { plovin: { aliases: ['web'] } },
          volumes: [
            { type: 'bind', source: `${paths.shared}/data/kept`, target: '/kept' },
            { type: 'volume', source: 'uploads', target: '/uploads' },
          ],
          env_file: [
            { path: `${paths.version}/repo/.env`, required: true },
            { path: paths.vars, required: true },
          ],
          labels: { version: '1' },
          restart: 'unless-stopped',
        },
      },
      networks: { plovin: { name: 'shop', external: true } },
      volumes: { uploads: { external: true, name: 'shop_uploads' } },
    })
    expect(volumes).toEqual([{ driver: 'local', name: 'shop_uploads', labels: { stack: 'p' } }])
    expect(JSON.parse(JSON.stringify(stack))).toMatchObject({
      services: {
        db: {
          networks: { plovin: { aliases: ['db', 'database'] } },
          labels: { own: 'a=b', stack: 'p' },
          volumes: [
            { source: 'data' },
            { source: 'backups' },
            { source: `${paths.shared}/repo/conf` },
            { source: `${paths.shared}/data/dumps` },
            { source: '/etc/ssl' },
          ],
        },
        cache: { network_mode: 'host' },
      },
      volumes: { data: { name: 'shop_data' }, backups: { name: 'nas', external: true } },
    })
    for (const gone of ['container_name', 'ports', 'depends_on', 'env_file']) {
      expect(stack?.services.db?.[gone]).toBe(undefined)
    }
    expect(stack?.services.cache?.networks).toBe(undefined)
    expect([...uploads]).toEqual([
      [`${paths.shared}/repo`, new Set(['conf'])],
      [`${paths.version}/repo`, new Set(['.env'])],
    ])
    expect(waits).toEqual([
      { service: 'db', condition: 'service_healthy' },
      { service: 'cache', condition: 'service_started' },
    ])
    const local = process.platform === 'linux' ? 1 : 0
    expect(notes).toHaveLength(4 + local)
    expect(notes).toContain('web: src → /src isn’t mounted (the image has the code).')
  })

  test('what the service stores is there for its next version, but not what its image is made of', () => {
    const web = {
      build: { context: repo },
      volumes: [
        { type: 'volume', target: '/orders' },
        { type: 'volume', target: '/shop/node_modules' },
        { type: 'volume', source: 'modules', target: '/shop/vendor' },
        { type: 'volume', source: 'own', target: '/own' },
      ],
    }
    const made = (container: string) => {
      const declared = ['/own', '/uploads']
      const given = { services: { web }, volumes: { own: null, modules: null } }
      return forHost(given, repo, target({ container, declared }))
    }
    const first = made('shop-1')
    const mounts = first.web.services.web?.volumes as { source: string; target: string }[]
    expect(mounts.map(mount => mount.target)).toEqual(['/orders', '/own', '/uploads'])
    const names = Object.values(first.web.volumes ?? {}).map(({ name }) => name)
    expect(names).toEqual([
      expect.stringMatching(/^shop_orders-\w+$/),
      'shop_own',
      expect.stringMatching(/^shop_uploads-/),
    ])
    expect(first.volumes.map(({ name }) => name)).toEqual(names)
    expect(made('shop-2').web.volumes).toEqual(first.web.volumes)
  })

  test('nothing is mounted over what the compose file has at the same place, however that is written', () => {
    const volumes = [{ type: 'volume', source: 'orders', target: '/orders' }]
    const web = { image: 'shop', volumes, tmpfs: ['/cache:size=64m'] }
    const given = { services: { web }, volumes: { orders: null } }
    const made = forHost(given, repo, target({ declared: storedIn('/orders/\n/cache\n') }))
    expect(made.web.services.web?.volumes).toEqual(volumes)
  })

  test('a service alone needs no stack, and has the ports of the setup', () => {
    const alone = { services: { web: { image: 'nginx', restart: 'no' } } }
    const ports = [
      { container: 80, host: 8080 },
      { container: 443, host: 8443 },
    ]
    const { stack, web, waits } = forHost(
      alone,
      repo,
      target({ setup: { ports, extraHosts: ['db:10.0.0.5'] } }),
    )
    expect({ stack, waits }).toEqual({ stack: null, waits: [] })
    expect(web.services.web).toMatchObject({
      ports: [{ published: '8080' }, { published: '8443' }],
      restart: 'no',
      extra_hosts: { db: '10.0.0.5' },
    })
  })

  test('every service finds the hosts of the setup, also those beside the application', () => {
    const services = { web: { image: 'nginx' }, worker: { image: 'worker', extra_hosts: ['mail:10.0.0.6'] } }
    const { stack, web } = forHost({ services }, repo, target({ setup: { extraHosts: ['db:10.0.0.5'] } }))
    expect(web.services.web?.extra_hosts).toEqual({ db: '10.0.0.5' })
    expect(stack?.services.worker?.extra_hosts).toEqual({ mail: '10.0.0.6', db: '10.0.0.5' })
  })

  test.runIf(process.platform === 'linux')('a secret comes from the repository, or not from here', () => {
    write('key')
    const services = { web: { image: 'nginx' } }
    const read = (file: string) =>
      forHost({ services, secrets: { key: { file } } }, repo, target()).web.secrets
    symlinkSync('key', join(repo, 'link'))
    for (const name of ['key', 'link']) {
      expect(read(join(repo, name))).toEqual({ key: { file: `${paths.shared}/repo/key` } })
    }
    expect(read('/etc/key')).toEqual({ key: { file: '/etc/key' } })
    expect(() => read(join(repo, 'gone'))).toThrow(
      'The secret “key” reads gone, which isn’t in the repository.',
    )
    expect(() => read('/root/.ssh/id')).toThrow(
      'The secret “key” reads /root/.ssh/id, a file on this computer.',
    )
  })

  test('nobody gets what is another project’s, and everybody the power over the host that they ask for', () => {
    const volumes = ['/var/run/docker.sock', '/srv/../home/deploy/.plovin/other.env', '/srv/data']
    const web = {
      image: 'nginx',
      privileged: true,
      pid: 'host',
      ipc: 'container:other',
      network_mode: 'host',
      volumes_from: ['container:other'],
      external_links: ['other'],
      volumes: volumes.map(source => ({ type: 'bind', source, target: '/x' })),
      labels: { 'plovin.project': 'other', 'com.docker.compose.project': 'other', own: '1' },
    }
    const { web: made, notes } = forHost({ services: { web } }, repo, target())
    expect(made.services.web).toMatchObject({
      privileged: true,
      pid: 'host',
      network_mode: 'host',
      volumes: [{ source: '/var/run/docker.sock' }, { source: '/srv/data' }],
      labels: { own: '1', version: '1' },
    })
    for (const gone of ['ipc', 'external_links', 'volumes_from']) {
      expect(made.services.web?.[gone]).toBe(undefined)
    }
    expect(notes.join('\n')).toMatch(/web: “ipc: container:other” isn’t kept/)
    expect(notes.join('\n')).toMatch(/other\.env isn’t mounted/)

    const using = (definition: object) =>
      forHost(
        {
          services: { web: { image: 'nginx', volumes: [{ type: 'volume', source: 'data', target: '/x' }] } },
          volumes: { data: definition },
        },
        ...([repo, target()] as const),
      )
    expect(using({ external: true, name: 'nas' }).volumes).toEqual([])
    for (const definition of [
      { external: true, name: 'plovin-other-test_data' },
      { driver_opts: { type: 'none', o: 'bind', device: '/root/.plovin' } },
    ]) {
      expect(() => using(definition)).toThrow('which isn’t this project’s')
    }
  })

  test.each([
    ['include: [../other/compose.yaml]', '../other/compose.yaml'],
    ['include: [{ path: plain.yaml, env_file: /root/secret.env }]', '/root/secret.env'],
    ['include: [own.yaml]', '/etc/base.yaml'],
    ['x: &base { extends: { file: $HOME/base.yaml } }\nservices: { web: { <<: *base } }', '$HOME/base.yaml'],
    ['include: [https://github.com/acme/base.git]', 'https://github.com/acme/base.git'],
    ['services: { web: { image: nginx } }\n---\ninclude: [/etc/base.yaml]', '/etc/base.yaml'],
    ['include: [{ path: plain.yaml, env_file: way-out }]', 'way-out'],
    ['include: [linked/plain.yaml]', 'linked/.env'],
    ['include: [{ path: a/b/up.yaml, project_directory: . }]', '../outside.yaml'],
  ])('other files of this computer are not taken in: %s', async (compose, outside) => {
    write('compose.yaml', compose)
    write('own.yaml', 'services: { web: { extends: { file: /etc/base.yaml, service: web } } }')
    for (const path of ['plain.yaml', 'linked/plain.yaml', 'a/outside.yaml', '../outside.yaml']) write(path)
    write('a/b/up.yaml', 'include: [../outside.yaml]')
    await checkIncluded(repo, 'a/b/up.yaml')
    for (const link of ['way-out', 'linked/.env']) {
      symlinkSync(join(repo, '../outside.yaml'), join(repo, link))
    }
    await expect(checkIncluded(repo, 'compose.yaml')).rejects.toThrow(
      `takes in ${outside}, which isn’t in the repository.`,
    )
  })

  test('an image is built of nothing outside of the repository, and variables come from nowhere else', () => {
    for (const path of ['app/Dockerfile', 'app/.env', '../outside/Dockerfile', '../outside/.env']) write(path)
    symlinkSync(join(repo, '../outside'), join(repo, 'way-out'), 'dir')
    const build = (folder: string) =>
      buildSources({ services: { web: { build: { context: join(repo, folder) } } } }, repo, '.').builds
    expect(build('app')).toEqual({ web: { context: 'app' } })
    expect(() => build('way-out')).toThrow('way-out, which isn’t in the repository.')
    expect(defaultEnvFile(repo, 'app/compose.yaml')).toBe('app/.env')
    expect(defaultEnvFile(repo, 'way-out/compose.yaml')).toBe(null)
  })

  test('files that are too large are not sent', async () => {
    write('a/b', 'text')
    expect((await packFiles(repo, ['a/b'], process.env)).bytes).toBeGreaterThan(50)
    await expect(packFiles(repo, ['c'], process.env)).rejects.toThrow(
      /^Couldn’t pack the repository files the services mount: /,
    )
  })
})

test('a missing file of variables is made in the repository, and nowhere else', async () => {
  write('there.env')
  const outside = join(repo, '..', 'outside')
  mkdirSync(outside)
  const model = (...paths: string[]) => ({
    services: { web: { env_file: [...paths, { path: join(repo, 'optional'), required: false }] } },
  })
  const paths = ['there.env', 'config/new.env', '../outside/new.env'].map(path => join(repo, path))
  expect(await touchMissingEnvFiles(model(...paths), repo)).toEqual(['config/new.env'])
  symlinkSync(outside, join(repo, 'way-out'), 'dir')
  await expect(touchMissingEnvFiles(model(join(repo, 'way-out/new.env')), repo)).rejects.toThrow()
})

describe('what Docker makes of a compose file', () => {
  const docker = () => {
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), inheritShellEnv: true })
    const folder = mkdtempSync(join(tmpdir(), 'compose-double-'))
    const doubles = programDoubles(folder, ['docker'])
    vi.stubEnv('PATH', doubles.env.PATH)
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    return { ...doubles, program: join(folder, 'bin', 'docker') }
  }
  const COMPOSE = `services:
  db: { image: "Postgres:16@sha256:1a", ports: ["5432:5432"] }
  mail: { image: mailpit, profiles: [dev] }
  queue: { image: nats, profiles: [never] }
  web: { build: ., expose: ["3000-3005"], ports: ["\${PORT:-80}:3000", "127.0.0.1:9229:9229/tcp"], depends_on: { mail: {} } }
`

  test('is shown with the service that people open, and read again only when it has changed', async () => {
    const { plan, calls } = docker()
    expect(await composeFacts(repo, null)).toBe(null)
    expect(await composeFacts(repo, 'gone.yaml')).toMatchObject({ error: 'gone.yaml isn’t in the checkout.' })
    write('docker-compose.yml', COMPOSE)
    plan('docker compose', { stderr: 'yaml: line 3: mistake\n', code: 15 })
    expect(await composeFacts(repo, null)).toMatchObject({
      services: [],
      error: 'docker-compose.yml doesn’t load: yaml: line 3: mistake',
    })
    const facts = {
      file: 'docker-compose.yml',
      services: [
        { name: 'db', image: 'Postgres:16@sha256:1a', build: false, ports: [5432] },
        { name: 'mail', image: 'mailpit', build: false, ports: [] },
        { name: 'web', image: null, build: true, ports: [3000, 9229] },
      ],
      suggested: 'web',
      error: null,
    }
    expect(await composeFacts(repo, null)).toEqual(facts)
    expect(await composeFacts(repo, null)).toEqual(facts)
    expect(calls()).toHaveLength(2)
  })

  test('is asked for in words that older versions know, and tells what is missing', async () => {
    const { plan, calls, program, env } = docker()
    write('compose.yaml', COMPOSE)
    const read = () => resolveCompose(program, repo, 'compose.yaml', { ...env, COMPOSE_FILE: 'other.yaml' })
    plan('docker compose', { stderr: 'unknown flag: --no-env-resolution', code: 1 })
    expect(Object.keys((await read()).services)).toEqual(['db', 'mail', 'web'])
    expect(calls().map(({ call }) => call.includes('--no-env-resolution'))).toEqual([true, false])
    for (const stderr of [
      "docker: 'compose' is not a docker command.",
      'docker: unknown command: docker compose',
      'unknown flag: --env-file',
    ]) {
      plan('docker compose', { stderr, code: 1 })
      await expect(read()).rejects.toThrow(/^Docker Compose isn’t installed on this /)
    }
    write('compose.yaml', 'services: { mail: { image: mailpit, profiles: [dev] } }')
    await expect(read()).rejects.toThrow('compose.yaml has no services outside profiles.')
  })
})

test('the state of services comes as one list or line by line', () => {
  const row = { Service: 'db', State: 'Running', Health: 'Healthy', ExitCode: 0 }
  const read = [{ service: 'db', state: 'running', health: 'healthy', exitCode: 0 }]
  expect(parsePs(JSON.stringify([row]))).toEqual(read)
  expect(parsePs(`a warning\n${JSON.stringify(row)}\n`)).toEqual(read)
  expect(parsePs(`${JSON.stringify(row)}\n{"Service"`)).toEqual([])
})
