/*
 * Checks how environment variables become the settings record, and the helpers that judge
 * addresses and hosts. The tests hand `loadConfig` small environments of their own and pass the
 * records on, so the real environment plays no part. Only the last test touches the record that
 * the process shares.
 */
import { expect, test } from 'vitest'
import {
  config,
  isLoopback,
  loadConfig,
  ollamaHostUrl,
  serverHost,
  setConfig,
  siteOrigin,
  testModeProblems,
} from './config'

/**
 * A test environment in which `testModeProblems` finds nothing. Addresses that are missing here
 * are local anyway: the health and password reset addresses follow from those set, and SonarCloud,
 * Figma and Ollama fall back to loopback.
 */
const SAFE = {
  PLOVIN_ENV: 'test',
  PLOVIN_USER_DATA_DIR: '/tmp/user',
  PLOVIN_SHELL_ENV: 'inherit',
  PLOVIN_APPS_DIR: '/tmp/apps',
  PLOVIN_DNS_SERVERS: '127.0.0.1:5353, [::1]:53',
  PLOVIN_SSH_COMMAND: '/tmp/ssh',
  ...Object.fromEntries(
    ['B2C', 'PIPELINE_API', 'FIREBASE_IDENTITY', 'FIREBASE_SECURETOKEN', 'FIREBASE_SDK', 'GITHUB_API']
      .concat(['GITHUB_LOGIN', 'GITHUB_MCP', 'CLOUDFLARE_MCP', 'VERCEL_MCP', 'SLACK_API', 'LINEAR_MCP'])
      .concat(['DOCS', 'ACCOUNT'])
      .map(name => [`PLOVIN_${name}_URL`, `http://localhost:4000/${name}`]),
  ),
}

test('addresses lose their end slashes where paths are added to them, and keep them elsewhere', () => {
  // The health address is built on the pipeline address after its slash is cut, or it would read
  // "v1//health".
  const read = loadConfig({
    PLOVIN_B2C_URL: ' https://b2c.example// ',
    PLOVIN_PIPELINE_API_URL: 'https://api.example/v1/',
    PLOVIN_DOCS_URL: 'https://docs.example/',
  })
  expect(read).toMatchObject({
    accountsUrl: 'https://b2c.example',
    plovinMcpUrl: 'https://b2c.example/mcp',
    healthUrl: 'https://api.example/v1/health',
    docsUrl: 'https://docs.example/',
  })
})

test('a blank variable counts as unset, and a broken one as its default', () => {
  const defaults = loadConfig({}, 'linux')
  const blank = Object.fromEntries(Object.keys(SAFE).map(name => [name, '  ']))
  // The DNS variable is left out because blank has a meaning of its own there: an empty list, not
  // the public servers.
  expect(loadConfig({ ...blank, PLOVIN_DNS_SERVERS: undefined }, 'linux')).toEqual(defaults)
  expect(defaults).toMatchObject({ appsDir: '/opt', systemApps: true, dnsServers: ['1.1.1.1', '8.8.8.8'] })
  expect(loadConfig({ PLOVIN_DNS_SERVERS: '' }).dnsServers).toEqual([])
  // The mode is compared untrimmed, unlike most variables, so a stray space leaves test mode off.
  expect(loadConfig({ PLOVIN_ENV: ' test' }).testMode).toBe(false)
})

test.each([
  ['PLOVIN_AGENT_TURN_TIMEOUT_MS', 'agentTurnTimeoutMs', { '0': null, '-5': null, '1.5': null, '1e3': 1000 }],
  ['PLOVIN_TEST_TIMEOUT_MINUTES', 'testTimeoutMinutes', { '4': null, '361': null, soon: null, '360': 360 }],
  ['PLOVIN_TEST_PROXY_PORT', 'testProxyPort', { '65536': null, '0x50': 80 }],
] as const)('%s takes whole numbers in its range', (name, field, cases) => {
  // Test mode is on because the proxy port would otherwise be null for any text. `Number` does the
  // reading, so "1e3" gives 1000 and "0x50" gives 80.
  for (const [text, number] of Object.entries(cases)) {
    expect(loadConfig({ PLOVIN_ENV: 'test', [name]: text })[field], text).toBe(number)
  }
})

test('what only tests may open stays shut outside test mode', () => {
  const ports = { PLOVIN_TEST_PROXY_PORT: '8080', PLOVIN_TEST_DEBUG_PORT: '9222' }
  expect(loadConfig(ports)).toMatchObject({ testProxyPort: null, testDebugPort: null })
  expect(loadConfig({ ...ports, PLOVIN_ENV: 'test' })).toMatchObject({
    testProxyPort: 8080,
    testDebugPort: 9222,
  })
})

test('test mode names everything that could reach beyond the test', () => {
  expect(testModeProblems(loadConfig({}))).toEqual([])
  expect(testModeProblems(loadConfig(SAFE))).toEqual([])
  // 16 of the 22 addresses lead elsewhere by default; the folder, shell environment, apps, DNS
  // servers and ssh add 5.
  expect(testModeProblems(loadConfig({ PLOVIN_ENV: 'test' }))).toHaveLength(21)
  const leaky = {
    ...SAFE,
    PLOVIN_DOCS_URL: 'http://127.0.0.1@docs.example/',
    PLOVIN_DNS_SERVERS: '::1 9.9.9.9:53',
  }
  expect(testModeProblems(loadConfig(leaky))).toEqual([
    expect.stringMatching(
      /^PLOVIN_DOCS_URL must point to this .* \(got http:\/\/127\.0\.0\.1@docs\.example\/\)\.$/,
    ),
    expect.stringMatching(/^PLOVIN_DNS_SERVERS .* \(got 9\.9\.9\.9:53\)\.$/),
  ])
})

test.each([
  ['', 'http://127.0.0.1:11434'],
  [':8000', 'http://127.0.0.1:8000'],
  ['0.0.0.0', 'http://127.0.0.1:11434'],
  ['[::]:9000', 'http://127.0.0.1:9000'],
  ['box.local', 'http://box.local:11434'],
  ['ftp://box.local', 'http://127.0.0.1:11434'],
  ['https://box.local/base/?q#f', 'https://box.local/base'],
  ['not an address', 'http://127.0.0.1:11434'],
])('OLLAMA_HOST %j stands for %s', (value, address) => {
  expect(ollamaHostUrl(value)).toBe(address)
  expect(loadConfig({ OLLAMA_HOST: value }).ollamaUrl).toBe(address)
})

test.each([
  ['localhost:53', 'localhost', true],
  ['[::1]:53', '::1', true],
  ['::1', '::1', true],
  ['[2001:db8::1]', '2001:db8::1', false],
  ['LOCALHOST', 'LOCALHOST', true],
])('the server %s is the host %s', (server, host, loopback) => {
  // A bare "::1" must stay whole: its last part is no port.
  expect(serverHost(server)).toBe(host)
  expect(isLoopback(serverHost(server))).toBe(loopback)
})

test('a plain-HTTP site is reached through the test proxy', () => {
  const through = (port: string) => loadConfig({ PLOVIN_ENV: 'test', PLOVIN_TEST_PROXY_PORT: port })
  // Port 80 is left out as HTTP's default, and HTTPS sites bypass the proxy.
  expect(siteOrigin('shop.test', { https: false }, through('8080'))).toBe('http://shop.test:8080')
  expect(siteOrigin('shop.test', { https: false }, through('80'))).toBe('http://shop.test')
  expect(siteOrigin('shop.test', { https: true }, through('8080'))).toBe('https://shop.test')
})

test('the process keeps one record, and the entry may set it first', () => {
  const record = loadConfig({ PLOVIN_B2C_URL: 'http://127.0.0.1:4100' })
  setConfig(record)
  // `toBe` asks for the same object, since a second reading would give an equal copy.
  expect(config()).toBe(record)
})
