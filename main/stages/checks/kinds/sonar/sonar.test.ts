import { expect, onTestFinished, test, vi } from 'vitest'
import { testTools } from '../../../../integrations/for-tests'
import type { CheckContext } from '../../definition'
import { testContext, testProduct } from '../../for-tests'
import { sonarqube } from './check'
import { connectSonarQube } from './for-tests'
import { severityOf } from './judge'
import { projectKeyOf } from './project'
import { ScanProgress } from './scan'

// Nobody waits here between two questions, nor long for an answer that never comes.
vi.mock('node:timers/promises', async original => {
  const timers = await original<typeof import('node:timers/promises')>()
  const soon = (ms = 0, ...more: unknown[]) => timers.setTimeout(ms / 100, ...(more as []))
  return { ...timers, setTimeout: soon }
})
vi.mock('../../../../core/time-limit', async original => {
  const { within } = await original<typeof import('../../../../core/time-limit')>()
  return { within: (ms: number, ...signals: AbortSignal[]) => within(ms / 10, ...signals) }
})

/** Connected as a user's own server, unless it is to stay unknown. */
async function setUp({
  programs = ['sonar-scanner'],
  files = {},
  connected = true,
  more = {} as Partial<CheckContext>,
} = {}) {
  const tools = testTools(...programs)
  const sonar = await connectSonarQube({ connected })
  const root = testProduct({ 'src/pay.js': 'eval(1)\n', ...files })
  const steps: (string | null)[] = []
  const { context, lines } = await testContext(root, {
    shellEnv: tools.env,
    commit: { sha: '1a2b3c4d5e', branch: 'stage' },
    progress: sub => void steps.push(sub),
    ...more,
  })
  const text = () => lines.map(line => line.text)
  const scans = () => tools.calls().filter(({ call }) => call.includes('-Dsonar'))
  return { tools, sonar, root, context, steps, text, scans, run: () => sonarqube.run(context) }
}

const setup = (rule: string, title: string | RegExp = /./) => ({
  hasLooked: false,
  status: 'failed',
  findings: [{ rule: `plovin.setup.${rule}`, title: expect.stringMatching(title) }],
})

test('a new project is private, and what SonarQube says of it are findings', async () => {
  const { sonar, steps, text, scans, run } = await setUp({
    files: { 'coverage/lcov.info': '' },
    more: { keptByUser: async () => ['salaries.txt', 'a,b.js'] },
  })
  expect(await run()).toMatchObject({ status: 'passed', summary: 'Quality gate passed', findings: [] })
  expect(sonar.createdProjects).toEqual([{ project: 'acme_shop', name: 'Shop', visibility: 'private' }])
  expect(sonar.analyses).toMatchObject([
    {
      project: 'acme_shop',
      settings: {
        'sonar.host.url': sonar.url,
        'sonar.sources': '.',
        // The server gets the text of all other files.
        'sonar.exclusions': expect.stringMatching(/,salaries\.txt,"a,b\.js"$/),
        'sonar.projectVersion': '1a2b3c4',
        'sonar.javascript.lcov.reportPaths': 'coverage/lcov.info',
      },
    },
  ])
  expect(steps).toEqual(['2%', '5%', '28%', '78%', '99%'])

  const issue = { component: 'acme_shop:src/pay.js', line: 1, rule: 'js:S1523', type: 'VULNERABILITY' }
  const condition = { metricKey: 'coverage', comparator: 'LT', errorThreshold: '80', actualValue: '41' }
  sonar.says.tasks = [{ status: 'PENDING' }]
  sonar.says.gate = { status: 'ERROR', conditions: [{ status: 'ERROR', ...condition }, { status: 'OK' }] }
  sonar.says.issues = [
    {
      ...issue,
      key: 'i1',
      message: 'Don’t run text',
      impacts: [{ severity: 'MEDIUM' }, { severity: 'HIGH' }],
    },
    { ...issue, key: 'i2', message: 'Name it better', severity: 'MINOR' },
  ]
  sonar.says.hotspots = [
    {
      ...issue,
      key: 'h1',
      message: 'Weak hash',
      securityCategory: 'weak-cryptography',
      vulnerabilityProbability: 'LOW',
    },
  ]
  sonar.says.measures = { coverage: '41.0', ncloc: '12' }
  const outcome = await run()
  expect(outcome).toMatchObject({
    hasLooked: true,
    status: 'needs_review',
    summary: 'Quality gate failed · 2 findings (1 high, 1 low) · 1 minor issue not listed',
    findings: [
      { severity: 'high', rule: 'sonar.quality-gate', snippet: 'coverage: 41 (must be at least 80)' },
      {
        severity: 'high',
        title: 'Don’t run text',
        file: 'src/pay.js',
        line: 1,
        rule: 'js:S1523',
        fixHint: `Vulnerability · ${sonar.url}/project/issues?id=acme_shop&open=i1`,
      },
      { severity: 'low', fixHint: expect.stringMatching(/^Security hotspot \(weak cryptography\): review/) },
    ],
    output: { links: [{ url: `${sonar.url}/dashboard?id=acme_shop` }] },
  })
  expect(outcome.output?.stats?.map(({ label, value }) => `${label} ${value}`)).toEqual([
    'Quality gate ERROR',
    'Open issues 2',
    'Hotspots to review 1',
    'Coverage 41.0%',
    'Lines of code 12',
  ])
  expect(text()).toContain('Project acme_shop already exists')
  expect(text()).toContain('Background task pending')

  // The scanner has it, and nobody else.
  expect(scans().at(-1)?.env).toMatchObject({ SONAR_TOKEN: sonar.token })
  const seen = JSON.stringify([outcome, text(), scans().map(({ call }) => call)])
  expect(seen).not.toContain(sonar.token)
})

test('the repository’s own settings count, but don’t lead the source to another server', async () => {
  const properties =
    'sonar.projectKey=com.acme:shop\nsonar.host.url=http://127.0.0.1:9\nsonar.sources=src\nsonar.projectBaseDir=.\n'
  const { sonar, scans, run } = await setUp({ files: { 'sonar-project.properties': properties } })
  sonar.says.issues = [{ key: 'i1', component: 'com.acme:shop:src/pay.js', rule: 'js:S1', message: 'No' }]
  expect(await run()).toMatchObject({
    status: 'needs_review',
    findings: [{ severity: 'medium', file: 'src/pay.js' }],
    config: { files: ['sonar-project.properties'] },
  })
  expect(sonar.analyses).toMatchObject([{ project: 'com.acme:shop', settings: { 'sonar.sources': 'src' } }])
  expect(scans()[0]?.call).not.toMatch(/sonar\.(?:projectKey|sources)=/)
  sonar.plan('POST /api/ce/submit', 403)
  expect(await run()).toMatchObject({
    hasLooked: false,
    findings: [{ rule: 'sonar.scan', title: 'The SonarQube scan failed: HTTP 403' }],
  })
})

test.each([
  ['sonar.scanner.apiBaseUrl', 'sonar.scanner.apiBaseUrl=http://127.0.0.1:9'],
  [
    'sonar.scanner.apiBaseUrl',
    'sonar.sources=src\n  sonar.scan\\u006eer.\\\n  api\\BaseUrl: http://127.0.0.1:9',
  ],
  ['web.sonar.projectBaseDir', 'sonar.modules=web\nweb.sonar.projectBaseDir = src/../..'],
])('a repository that sets %s gets neither the token nor other folders', async (setting, properties) => {
  const { sonar, run } = await setUp({ files: { 'sonar-project.properties': properties } })
  expect(await run()).toMatchObject({
    hasLooked: false,
    status: 'failed',
    summary: `sonar-project.properties may not set ${setting}`,
    findings: [{ rule: 'sonar.scan', file: 'sonar-project.properties' }],
  })
  expect(sonar.analyses).toEqual([])
})

test('without a private project nothing is scanned', async () => {
  const { sonar, text, run } = await setUp()
  sonar.plan('POST /api/projects/create', 403, 403, 401, 'silence')
  expect(await run()).toMatchObject(setup('sonarqube.project'))
  sonar.projects.push('acme_shop')
  expect(await run(), 'made by somebody else').toMatchObject({ status: 'passed' })
  expect(text()).toContain('Couldn’t create the project (HTTP 403), but it is there.')
  expect(await run()).toMatchObject(setup('sonarqube.token', 'SonarQube refused the token'))
  expect(await run()).toMatchObject(setup('sonarqube.server', 'SonarQube doesn’t answer'))
  expect(sonar.analyses).toHaveLength(1)
})

test('what SonarQube doesn’t answer after the scan is never good news', async () => {
  const { sonar, tools, run } = await setUp()
  for (const call of [
    'qualitygates/project_status',
    'issues/search',
    'hotspots/search',
    'measures/component',
  ]) {
    sonar.plan(`GET /api/${call}`, 403)
    expect(await run(), call).toMatchObject(setup('sonarqube.result'))
  }
  sonar.plan('GET /api/issues/search', 503)
  expect(await run(), 'one bad moment').toMatchObject({ status: 'passed' })
  sonar.says.tasks = [{ status: 'FAILED', errorMessage: 'No disk space' }]
  expect(await run()).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'sonar.ce', snippet: 'No disk space' }],
  })
  // An earlier scan's word of its analysis is still there.
  tools.plan('sonar-scanner', { stdout: 'ANALYSIS SUCCESSFUL\n' }, { code: 1 }, { signal: 'SIGKILL' })
  expect(await run(), 'sent nothing').toMatchObject(setup('sonarqube.scan', 'no analysis'))
  expect(await run()).toMatchObject(setup('sonarqube.scan'))
  expect(await run()).toMatchObject(setup('sonarqube.scan'))

  sonar.says.gate = { status: 'NONE' }
  expect(await run()).toMatchObject({ status: 'passed', summary: 'No quality gate' })
  const minor = { component: 'acme_shop', rule: 'js:S1', message: 'Hm', severity: 'INFO' }
  sonar.says.issues = Array(600).fill(minor)
  expect(await run(), 'more than are read').toMatchObject({
    status: 'needs_review',
    findings: [{ title: '100 more open issues in SonarQube' }],
  })
})

test.each([
  ['is too slow', 0],
  ['has gone away', 999],
])('a SonarQube that %s after the scan isn’t waited for without end', async (_, failures) => {
  const { sonar, steps, run } = await setUp()
  sonar.says.tasks = Array(999).fill({ status: 'IN_PROGRESS' })
  sonar.plan('GET /api/ce/task', ...Array(failures).fill(503))
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const running = run()
  await vi.waitFor(() => expect(steps).toContain('95%'))
  vi.setSystemTime(Date.now() + 15 * 60_000)
  expect(await running).toMatchObject(setup('sonarqube.result'))
})

test('without the program, its image scans the checkout, and no container is left', async () => {
  const { sonar, tools, root, scans, run } = await setUp({ programs: ['docker'] })
  expect(await run(), 'offline').toMatchObject(setup('sonarqube.scan'))
  tools.set('docker', { images: ['sonarsource/sonar-scanner-cli'] })
  expect(await run()).toMatchObject({
    status: 'passed',
    config: { settings: [{}, {}, { value: 'Docker (sonarsource/sonar-scanner-cli)' }, {}] },
  })
  const { call, env } = scans().at(-1)!
  const name = /--name (plovin-ci-product-\S+)/.exec(call)?.[1]
  expect(call).toContain('-e SONAR_HOST_URL -e SONAR_TOKEN --add-host=host.docker.internal:host-gateway')
  expect(call).toContain(
    `-v ${root}:/usr/src -w /usr/src sonarsource/sonar-scanner-cli -Dsonar.host.url=http://host`,
  )
  expect([call.includes(sonar.token!), env]).toMatchObject([false, { SONAR_TOKEN: sonar.token }])
  expect(tools.calls().at(-1)?.call).toBe(`docker rm -f -v ${name}`)
  tools.set('docker', { off: true })
  expect(await run()).toMatchObject(setup('sonar-scanner', 'No SonarQube scanner on this computer'))
})

test('SonarQube has to be connected', async () => {
  const { run } = await setUp({ connected: false })
  expect(await run()).toMatchObject(setup('sonarqube', 'SonarQube isn’t connected'))
})

test.each([
  ['acme/shop', 'acme_shop'],
  ['https://github.com/acme/shop.git', 'acme_shop'],
  ['', 'fallback'],
  ['///', 'fallback'],
])('the project of “%s” is %s', (repository, key) => {
  expect(projectKeyOf({ repository, repo: { name: 'fallback' } as CheckContext['repo'] })).toBe(key)
})

test('a scan’s progress never goes back', () => {
  const progress = new ScanProgress()
  const after = (line: string) => [progress.feed(line), Math.round(progress.value * 100)]
  expect(after('INFO: Sensor TypeScript analysis (done) | time=2ms')).toEqual([true, 28])
  expect(after('INFO: Sensor CSS Rules (done)')).toEqual([true, 34])
  expect(after('INFO: ANALYSIS SUCCESSFUL')).toEqual([true, 78])
  expect(after('INFO: 12 files indexed')).toEqual([false, 78])
})

test.each([
  [{ impacts: [{ severity: 'MEDIUM' }, { severity: 'BLOCKER' }], severity: 'INFO' }, 'critical'],
  [{ impacts: [{ severity: 'new' }], severity: 'major' }, 'medium'],
  [{ severity: 'MINOR' }, 'low'],
  [{}, 'medium'],
])('an issue with %j is %s', (issue, severity) => expect(severityOf(issue)).toBe(severity))
