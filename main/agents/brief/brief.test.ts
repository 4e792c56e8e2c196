/*
 * Checks what agents are told about the pipeline that their work goes through, from the reading of
 * compose files up to the finished text. `product` builds a project with the chosen stages and a
 * working directory, and each test then hands in stubs for the services around it, such as the
 * proxy login, the deploy setup or SSH, before it asks for the brief. The brief is compared by
 * fragments, so wording outside them may change. The platform of a test host is remembered between
 * calls, which is why the last test uses a host name of its own.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { SshHost } from '../../../common/connections'
import { shell } from '../../core/shell'
import { testAgents } from '../for-tests'
import type { DeploySetup } from '../neighbours'
import { composeServices, suggestedService } from './compose'
import { hostPlatform } from './host-platform'
import { pipelineBrief, withPipeline } from './pipeline-brief'

/**
 * Container ports count, not host ports: "8080:3000/tcp" gives 3000, and 8080, 9230 and 9999 must
 * not turn up. Port 3000 is published twice to show that duplicates collapse. `x-common` and the
 * volume `data` lie outside `services` and must not be taken for services.
 */
const COMPOSE = `# a comment
x-common:
  image: other
services:
  db:
    image: "library/postgres:16"
    volumes:
      - data:/var/lib
  web:
    build:
      context: .
    ports:
      - "8080:3000/tcp"
      - target: 9229
        published: 9230
      - published: 9999
        target: 3000
    environment:
      - PORT=3000
  worker:
    build: .
    expose:
    - 4000
volumes:
  data:
`

test('reads the services of a compose file, and finds the one that people open', () => {
  const services = composeServices(COMPOSE)
  expect(services).toEqual([
    { name: 'db', image: 'library/postgres:16', build: false, ports: [] },
    { name: 'web', image: null, build: true, ports: [3000, 9229] },
    { name: 'worker', image: null, build: true, ports: [4000] },
  ])
  // Both `web` and `worker` are built here and have ports, so the first in file order wins.
  expect(suggestedService(services)?.name).toBe('web')
  expect(suggestedService([])).toBe(null)
})

test('reads a compose file as Compose would, however it is written', () => {
  // `shop` gets `build` and `expose` through the merge key, and its exposed port is the default
  // within `${APP_PORT:-3000}`. Published ports precede exposed ones, hence 8080, 9229, 3000. For
  // `jobs`, the text from `!reset` to the end of the line is dropped, which leaves `build` empty
  // and therefore false.
  const services = composeServices(`
x-app: &app
  build: .
  expose: ["\${APP_PORT:-3000}"]
services: # all of them
  db: # what the shop stores
    image: postgres:16 # the newest
    ports: ["5432:5432"] # for the tests
  "shop": { <<: *app, ports: [ '80:8080', 9229 ] }
  cache:
  jobs:
    build: !reset null
    image: \${REGISTRY:-ghcr.io}/jobs:1
    ports:
      - 127.0.0.1:9000:9000 # from here alone
`)
  expect(services).toEqual([
    { name: 'db', image: 'postgres:16', build: false, ports: [5432] },
    { name: 'shop', image: null, build: true, ports: [8080, 9229, 3000] },
    { name: 'cache', image: null, build: false, ports: [] },
    { name: 'jobs', image: 'ghcr.io/jobs:1', build: false, ports: [9000] },
  ])
  expect(suggestedService(services)?.name).toBe('shop')
  // Broken YAML, a scalar where a mapping belongs and an empty file each give an empty list
  // instead of throwing.
  expect(['services: [', 'services: text', ''].map(composeServices)).toEqual([[], [], []])
})

/**
 * The 41 variables are one more than the brief names, so it ends with "V39 and 1 more". All share
 * one value, so a single pattern catches any leak. `GONE` is derived but not among the variables,
 * and the brief is expected to credit only `V0`.
 */
const SETUP: DeploySetup = {
  hostname: 'shop.example.com',
  proxied: false,
  containerPort: 8080,
  dockerfile: 'docker/Web',
  compose: null,
  smokePaths: ['/', '/login'],
  env: Object.fromEntries(Array.from({ length: 41 }, (_, at) => [`V${at}`, 'secret value'])),
  derived: ['V0', 'GONE'],
  ports: [{ host: 80, container: 8080 }],
}
const HOST: SshHost = {
  user: 'deploy',
  host: 'test.example.com',
  port: 2222,
  auth: 'agent',
  keyPath: null,
  passphrase: null,
}

/**
 * A stage exists when its key is given, even with an empty list: `deploy: []` is a deploy stage
 * without tools, while leaving `deploy` out means no such stage. The fields of `testing` override
 * the defaults for mode and tools.
 */
async function product(has: { testing?: object; deploy?: string[]; release?: string[] }) {
  const { testing, deploy, release } = has
  const agents = await testAgents([])
  const stages = [
    ...(testing ? [{ kind: 'testing', mode: null, tools: [], ...testing }] : []),
    ...(deploy ? [{ kind: 'deploy_test', mode: null, tools: deploy }] : []),
    ...(release ? [{ kind: 'deploy_production', mode: null, tools: release }] : []),
  ]
  const project = { id: 'p1', name: 'Shop', facts: { repository: 'acme/Shop App.git' }, stages } as never
  const write = (file: string, text: string) => writeFileSync(join(agents.cwd, file), text)
  const brief = (purpose: 'plan' | 'task' | 'fix' = 'task') =>
    pipelineBrief(project, agents.cwd, purpose, agents.env)
  return { agents, write, brief }
}

test('suggests how a product that nobody has set up yet will be deployed', async () => {
  const { agents, write, brief } = await product({
    testing: { tools: ['semgrep'] },
    deploy: [],
    release: ['nginx_proxy_manager'],
  })
  // The suggested address takes its domain from the proxy's own: `proxy.home.example.com` leads to
  // `shop-app-test.home.example.com`, with the first part made from the repository name "Shop
  // App.git".
  agents.handIn({
    proxyLogin: async () => ({ url: 'https://proxy.home.example.com:81' }),
    envExample: async () => ({ file: '.env.example', keys: ['A', 'B'] }),
  })
  // The two files disagree on purpose: the compose file leads to port 3000, the Dockerfile to
  // 5000. The route must follow the compose file, while 5000 is still reported beside the
  // Dockerfile, though `expose` is in lower case.
  write('compose.yaml', COMPOSE)
  write('Dockerfile', 'FROM node\nexpose 5000/tcp\n')
  const text = await brief('plan')
  expect(text).toMatch(
    /^# The pipeline your work goes through\n\nAfter the phase is merged, Plovin runs it through these stages/,
  )
  for (const part of [
    '- Semgrep: security rules over the code.\n- An LLM code review',
    '- Address: https://shop-app-test.home.example.com (suggested; the user confirms it in stage 08). HTTPS ends at',
    '- Run: the `web` service is routed (container port 3000) — suggested;',
    '1. Listen on 0.0.0.0 (all interfaces, never only localhost/127.0.0.1) on port 3000:',
    '- Dockerfile: Dockerfile (EXPOSE 5000) · no .dockerignore\n- Compose file: compose.yaml (services: db [library/postgres:16], web [built here] :3000,9229, worker',
    '- .env.example: .env.example (2 variables)',
    '9. In the compose file: the routed service is `web`;',
    '10. Production runs the app’s container alone,',
  ]) {
    expect(text).toContain(part)
  }
  expect(text).toMatch(/"Notas técnicas"\.$/)

  // A bare IP address offers no domain to build a name on, so the address is left to stage 08.
  agents.handIn({ proxyLogin: async () => ({ url: 'http://192.168.1.5:81' }) })
  expect(await brief()).toContain('- Address: set up in stage 08')
})

test('tells how a product is deployed, and no value of its variables', async () => {
  const { agents, brief } = await product({ deploy: ['docker'], release: ['vercel'] })
  // The SSH output starts with a warning line, and the platform must still be found after it.
  agents.handIn({
    deploySetup: async () => SETUP,
    testHost: async () => HOST,
    ssh: async () => ({ code: 0, stdout: 'WARNING: old client\nlinux/arm64\n' }),
  })
  const text = await brief('fix')
  for (const part of [
    '- Address: http://shop.example.com.\n',
    '- Build: `docker build --platform linux/arm64 -f docker/Web .` natively on the test host (deploy@test.example.com:2222), from',
    '`docker run -d --restart unless-stopped -p 80:8080 --env-file <the variables> <image>`. The host ports are fixed',
    '- Smoke test: `GET /`, `GET /login` must end in 2xx after redirects (a redirect to a public login page is fine);',
    'V39 and 1 more. Plovin filled V0 itself.',
  ]) {
    expect(text).toContain(part)
  }
  // This setup isn't proxied and its release has no container, so neither section may appear.
  expect(text).not.toMatch(/secret value|Behind the proxy|Production runs/)
  // The platform is kept on disk under user, host and port, so hosts that differ only in port stay
  // apart.
  const known = join(shell().app.path('userData'), 'stage08/host-platform.json')
  expect(JSON.parse(readFileSync(known, 'utf8'))).toEqual({ 'deploy@test.example.com:2222': 'linux/arm64' })
})

test('speaks of no container where there is none', async () => {
  const hosted = await (await product({ testing: {}, deploy: ['vercel'] })).brief()
  expect(hosted).toContain('- Address: the preview deployment’s own *.vercel.app URL')
  expect(hosted).toContain('5. Answer the smoke paths')
  // With testing alone, the headings prove that no deploy section slips in.
  const quick = await (await product({ testing: { mode: 'quick', tools: ['playwright'] } })).brief()
  expect(quick?.match(/^#+ .*/gm)).toEqual([
    '# The pipeline your work goes through',
    expect.stringMatching(/^## Stage 07 · Testing — on the developer’s \w+$/),
  ])
  expect(quick).toMatch(/Keep these checks passing with your change\.$/)
  // Without any stage the brief is null, and `withPipeline` must then return the prompt unchanged,
  // with no blank lines added.
  expect(await (await product({})).brief()).toBe(null)
  expect([withPipeline('P', 'B'), withPipeline('P', null)]).toEqual(['P\n\nB', 'P'])
})

test('a host that doesn’t answer is left alone for a while', async () => {
  const { agents } = await product({})
  let asked = 0
  agents.handIn({
    ssh: async () => {
      asked++
      return { code: 0, stdout: 'windows/amd64' }
    },
  })
  const host = { ...HOST, host: 'silent.example.com' }
  mkdirSync(shell().app.path('userData'), { recursive: true })
  // The calls run one after the other, so a count of one shows that the fruitless result itself is
  // remembered. The stub does reply, but `windows/amd64` yields null.
  expect([await hostPlatform(host, {}), await hostPlatform(host, {})]).toEqual([null, null])
  expect(asked).toBe(1)
})
