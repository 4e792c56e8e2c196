import { expect, test } from 'vitest'
import { listeningPorts, localhostRefused, missingVariables } from './log-readers'
import { type FailureFacts, match } from './match'

test.each<[string, string]>([
  ['Server listening on port 8080', '8080'],
  ['INFO: Uvicorn running on http://127.0.0.1:8000 (Press CTRL+C to quit)', '8000 local'],
  ['[INFO] Listening at: http://0.0.0.0:8000 (1)', '8000'],
  ['  - Local:    http://localhost:3000\n  - Network:  http://172.17.0.2:3000', '3000'],
  ['  ➜  Local:   http://localhost:5173/\n  ➜  Network: use --host to expose', '5173 local'],
  ['Tomcat started on port(s): 8080 (http)\nlisten on :::9090', '8080, 9090'],
  ['Listening on http://[::1]:3000', '3000 local'],
  ['Connected to the cache running at localhost:6379', ''],
  ['Error: listen EADDRINUSE: address already in use :::3000', ''],
  ['GET /port 4000 at 12:30:15', ''],
])('“%s” listens on: %s', (log, ports) => {
  const told = listeningPorts(log).map(({ port, loopback }) => `${port}${loopback ? ' local' : ''}`)
  expect(told.join(', ')).toBe(ports)
})

test.each<[string, number[]]>([
  ['Error: connect ECONNREFUSED 127.0.0.1:5432\nError: connect ECONNREFUSED ::1:5432', [5432]],
  ['dial tcp [::1]:6379: connect: connection refused', [6379]],
  ['connection to server at "localhost" (127.0.0.1), port 5432 failed: Connection refused', [5432]],
  ['could not connect to server: Connection refused\n\tIs it running on "localhost" and port 5432?', [5432]],
  ['Can’t reach database server at `localhost:3306`', [3306]],
  ['PDOException: SQLSTATE[HY000] [2002] Connection refused', [3306]],
  ['connect ECONNREFUSED 10.0.0.7:5432', []],
  ['connect ECONNREFUSED 127.0.0.1:3000', []],
])('“%s” looks in its own container for: %j', (log, ports) => {
  expect(localhostRefused(log)).toEqual(ports)
})

test.each<[string, string]>([
  ['error: Environment variable not found: DATABASE_URL.', 'DATABASE_URL'],
  ['Error: Config validation error: "A_KEY" is required. "B_KEY" is required', 'A_KEY B_KEY'],
  ["Invalid environment variables: {\n  STRIPE_KEY: [ 'Required' ]\n}", 'STRIPE_KEY'],
  ['[ { "path": [\n "API_URL" ],\n "message": "Required" } ]', 'API_URL'],
  ["KeyError: 'SECRET_KEY'\nKeyError: 'name'", 'SECRET_KEY'],
  ['required key DATABASE_URL missing value', 'DATABASE_URL'],
  ['env: required environment variable "REDIS_URL" is not set', 'REDIS_URL'],
  ["Could not resolve placeholder 'mail.from-address' in value", 'MAIL_FROM_ADDRESS'],
  ['1 validation error for Settings\ndatabase_url\n  Field required [type=missing]', 'DATABASE_URL'],
  ['No application encryption key has been specified.', 'APP_KEY'],
  ['Missing environment variables:\n  - ONE_KEY\n  - TWO_KEY: the other\nGood BYE', 'ONE_KEY TWO_KEY'],
  ['Missing required environment variable: ONE_KEY', 'ONE_KEY'],
  ['Error: SESSION_SECRET is not set', 'SESSION_SECRET'],
  ['DATABASE_URL must be defined\nAPI_KEY is required', 'DATABASE_URL API_KEY'],
  ['throw new Error("Missing STRIPE_KEY")', 'STRIPE_KEY'],
  ['LOG_LEVEL is set to info\nNODE_ENV is production', ''],
  ['"email" is required\nGET /KEY', ''],
])('“%s” misses: %s', (log, names) => {
  expect(missingVariables(log).join(' ')).toBe(names)
})

test('a picture that a visitor has had logged in one line holds nobody up', () => {
  expect(missingVariables('a'.repeat(500_000))).toEqual([])
})

const FAILED: FailureFacts = {
  step: 'smoke_test',
  route: 'docker',
  code: null,
  status: null,
  error: 'It said no.',
  causes: [],
  lines: [],
  logs: '',
  containerPort: 3000,
  envKeys: ['SET'],
}
const AT = { step: 'vercel_deploy', route: 'vercel' } as const

test.each<[Partial<FailureFacts>, string | null, object?]>([
  [{ code: 'no_browser' }, 'local-browser'],
  [{ step: 'push', lines: ['write: No space left on device'] }, 'host-setup', { restartFrom: 'push' }],
  [
    { step: 'push', code: 'no_local_docker' },
    'host-setup',
    { title: 'Docker doesn’t work on this computer' },
  ],
  [{ code: 'no_ssh' }, 'host-setup', { title: 'Plovin can’t reach the test host over SSH' }],
  [{ status: 525 }, 'cloudflare-origin-tls', { restartFrom: 'create_dns' }],
  [{ status: 522 }, 'cloudflare-origin-down', { restartFrom: 'configure_proxy' }],
  [{ step: 'build_image', status: 522 }, null],
  [
    { logs: 'connect ECONNREFUSED ::1:5432\nlistening on localhost:3000', code: 'silent' },
    'localhost-dependency',
    { action: { kind: 'localhost', ports: [5432] }, restartFrom: 'start_container' },
  ],
  [{ step: 'start_container', logs: 'listening on localhost:3000', code: 'silent' }, 'bind-localhost'],
  [{ logs: 'listening on localhost:3000', code: 'silent', envKeys: ['HOST', 'HOSTNAME'] }, null],
  [
    { logs: 'listening on port 8080', status: 502 },
    'port-mismatch',
    { action: { kind: 'setup', patch: { containerPort: 8080 } } },
  ],
  [{ logs: 'Server running at http://localhost:4000', code: 'silent' }, 'port-mismatch'],
  [{ step: 'configure_proxy', code: 'unfit', logs: "KeyError: 'OTHER'" }, 'missing-variables'],
  // The product answers: its log may be about something else.
  [{ logs: 'listening on port 8080', status: 404 }, null],
  [{ logs: 'listening on port 8080\nlistening on port 3000', code: 'silent' }, null],
  [
    { logs: "KeyError: 'SET'\nKeyError: 'OTHER'" },
    'missing-variables',
    { action: { kind: 'variables', values: {}, ask: ['OTHER'] } },
  ],
  [{ ...AT, code: 'vercel_grant' }, 'vercel-grant'],
  [
    { ...AT, code: 'vercel_action', causes: ['Open https://v.test to finish it, then retry.'] },
    'vercel-dashboard',
    { action: { kind: 'ask', what: 'Open https://v.test to finish it, then retry.' } },
  ],
  [{ ...AT, code: 'vercel_tools' }, 'vercel-tools'],
  [{ ...AT, code: 'vercel_refused' }, 'vercel-forbidden'],
  [{ ...AT, code: 'vercel_unread' }, 'vercel-unread-answer'],
  [{ ...AT, step: 'vercel_domain', code: 'vercel_away' }, 'vercel-unreachable'],
  [
    { ...AT, step: 'create_dns', code: 'dns_away' },
    'vercel-unreachable',
    { title: 'Cloudflare didn’t answer' },
  ],
  [{ ...AT, step: 'smoke_test', status: 502, logs: 'listening on port 8080' }, null],
  [{ ...AT, lines: ['No space left on device'] }, null],
  [{ route: 'github_actions', code: 'vercel_away' }, null],
  [{ route: 'github_actions', code: 'dns_account' }, 'host-setup'],
])('%j is known as %s, whatever its sentence is', (failure, rule, more = {}) => {
  const known = match({ ...FAILED, ...failure })
  if (rule) expect(known).toMatchObject({ rule, ...more })
  else expect(known).toBeNull()
})
