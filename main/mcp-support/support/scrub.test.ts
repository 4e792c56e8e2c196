import { afterEach, describe, expect, test } from 'vitest'
import { remember } from '../../core/process'
import { clearScrubValues, registerScrubSource, scrub, scrubContent, setScrubValue } from './scrub'

// Put together here, so that nobody takes them for real ones.
const KEY = (kind: string, edge: string) => `-----${edge} ${kind}PRIVATE KEY-----`
const LINES = ['MIIEvQIBADANBgkqhkiG9w0BAQ', 'EFAASCBKcwggSjAgEAAoIBAQ==']
const JWT = `eyJhbGciOiJIUzI1NiJ9.${'eyJzdWIiOiIxMjM0In0'}.dGVzdA_-x`

afterEach(clearScrubValues)

describe('credentials by their shape', () => {
  test.each([
    [
      `a\n${[KEY('RSA ', 'BEGIN'), ...LINES, KEY('RSA ', 'END')].join('\n')}\nb`,
      'a\n[redacted private key]\nb',
    ],
    [
      JSON.stringify({ k: [KEY('', 'BEGIN'), ...LINES, KEY('', 'END')].join('\n') }),
      '{"k":"[redacted private key]"}',
    ],
    [
      [KEY('', 'BEGIN'), 'Proc-Type: 4,ENCRYPTED', '', ...LINES, 'and then'].join('\r\n'),
      '[redacted private key]\r\nand then',
    ],
    [
      JSON.stringify([KEY('', 'BEGIN'), ...LINES, 'and then'].join('\n')),
      String.raw`"[redacted private key]\nand then"`,
    ],
    [
      [`key: |\n  ${KEY('', 'BEGIN')}`, ...LINES.map(line => `  ${line}`), '  name: another one'].join('\n'),
      'key: |\n  [redacted private key]\n  name: another one',
    ],
    ['-----BEGIN CERTIFICATE-----\nMIIEvQIBADAN', '-----BEGIN CERTIFICATE-----\nMIIEvQIBADAN'],
    ['postgres://ines:s3cret@db.local:5432/x', 'postgres://[redacted]@db.local:5432/x'],
    ['redis://:s3cret@cache:6379', 'redis://[redacted]@cache:6379'],
    ['https://example.com:8080/a@b', 'https://example.com:8080/a@b'],
    [`x-${JWT} y`, 'x-[redacted jwt] y'],
    [`${JWT},${JWT}`, '[redacted jwt],[redacted jwt]'],
    ['authorization: bearer \t abcdefgh.12345678==', 'authorization: bearer [redacted]'],
    ['> Authorization: Basic aW5lczpzM2NyZXQ=', '> Authorization: Basic [redacted]'],
    ['{"authorization":"Basic aW5lczpzM2NyZXQ="}', '{"authorization":"Basic [redacted]"}'],
    ['bearer of bad news', 'bearer of bad news'],
    [
      `ghp_${'a1'.repeat(10)} github_pat_${'a_'.repeat(10)}`,
      '[redacted github token] [redacted github token]',
    ],
    [`sk_live_${'a1'.repeat(5)} whsec_${'a1'.repeat(8)}`, '[redacted api key] [redacted api key]'],
    [`sk-${'ab-'.repeat(7)}1`, '[redacted api key]'],
    [`sk-${'ab-'.repeat(7)}`, `sk-${'ab-'.repeat(7)}`],
    [`AKIA${'A1'.repeat(8)} AKIA${'A1'.repeat(9)}`, `[redacted aws key] AKIA${'A1'.repeat(9)}`],
    [`xoxb-${'1a-'.repeat(4)}`, '[redacted slack token]'],
    [`AIza${'x'.repeat(35)}rest`, '[redacted google key]rest'],
    [`glpat-${'a1'.repeat(10)} npm_${'a1'.repeat(18)}`, '[redacted token] [redacted token]'],
    [`dckr_pat_${'a1'.repeat(10)} figd_${'a-'.repeat(10)}`, '[redacted token] [redacted token]'],
    [`12345678:AA${'x'.repeat(33)}`, '[redacted token]'],
    ['mysql -uroot -pcat -h db | gzip -path', 'mysql -uroot -p[redacted] -h db | gzip -path'],
    ['["mariadb-admin", "ping", "-pcat"]', '["mariadb-admin", "ping", "-p[redacted]"]'],
    [JSON.stringify('mysqldump -p"cat dog" shop\nls'), JSON.stringify('mysqldump -p[redacted] shop\nls')],
    ['mysql -p"$PASS" -p shop; mkdir -pv a', 'mysql -p"$PASS" -p shop; mkdir -pv a'],
    ['docker run --name mysql -p80:80 x', 'docker run --name mysql -p80:80 x'],
    ['https://hooks.slack.com/services/T0/B0/x1', 'https://hooks.slack.com/services/[redacted]'],
  ])('%j', (text, clean) => expect(scrub(text)).toBe(clean))
})

describe('passwords that commands are given', () => {
  test.each([
    ['redis-cli -h db -p 6379 -a cat ping', 'redis-cli -h db -p 6379 -a [redacted] ping'],
    ['["redis-cli", "-a", "cat", "ping"]', '["redis-cli", "-a", "[redacted]", "ping"]'],
    ['redis-server --requirepass hunter2', 'redis-server --requirepass [redacted]'],
    [`curl -sSu ines:"cat;dog" -o a`, 'curl -sSu ines:[redacted] -o a'],
    [`curl \\\n  --user 'ines:cat' x`, `curl \\\n  --user 'ines:[redacted]' x`],
    [JSON.stringify(`curl \\\n  -u ines:cat x`), JSON.stringify(`curl \\\n  -u ines:[redacted] x`)],
    ['sshpass -p "cat dog" ssh -p 2222 a@b', 'sshpass -p "[redacted]" ssh -p 2222 a@b'],
    ['PGPASSWORD=cat psql', 'PGPASSWORD=[redacted] psql'],
    [JSON.stringify({ PGPASSWORD: 'cat', a: 'b' }), '{"PGPASSWORD":"[redacted]","a":"b"}'],
    ['docker login -p cat && docker run -p 80:80 x', 'docker login -p [redacted] && docker run -p 80:80 x'],
    ['docker run -e DB_PASSWORD=cat -p 80:80 x', 'docker run -e DB_PASSWORD=[redacted] -p 80:80 x'],
    ["exec('redis-cli -a cat').then(a)", "exec('redis-cli -a [redacted]').then(a)"],
    [
      JSON.stringify({ message: 'Ran "redis-cli -a cat"', a: 'b' }),
      JSON.stringify({ message: 'Ran "redis-cli -a [redacted]"', a: 'b' }),
    ],
    ['$(mysql --password=cat)', '$(mysql --password=[redacted])'],
    ['wget --http-password=cat x', 'wget --http-password=[redacted] x'],
    ['vercel deploy --token hunter2', 'vercel deploy --token [redacted]'],
    [`https://${'a1'.repeat(10)}@github.com/x`, 'https://[redacted]@github.com/x'],
    [`Authorization: token ${'a1'.repeat(10)}`, 'Authorization: token [redacted]'],
  ])('%j', (text, clean) => {
    const hidden = scrub(text)
    expect(hidden).toBe(clean)
    expect(scrub(hidden)).toBe(hidden)
  })

  test.each([
    'mkdir -p folder && cp -a x y && ssh -p 2222 host',
    'docker run -p 80:80 x; docker compose -p shop up; docker login reg.example --password-stdin',
    'curl -u https://a.example',
    'curl -u ines -o a:b https://a.example',
    'curl -u "$USER:$PASS" x; curl -u "ines:$PASS" x; redis-cli -a "$PASS"; PGPASSWORD=$PASS psql',
    'sshpass -e ssh -p 2222 host',
    '{"command":"redis-cli ping","then":"cp -a x y"}',
    JSON.stringify('redis-cli ping\ncp -a x y'),
    JSON.stringify({ message: 'Name a --token', at: '2027-01-01' }),
    'Run `redis-cli` and cp -a x y',
    'The option --token is missing, and --password=<password>, too',
    'https://ines@github.com/x ssh://git@github.com/x',
  ])('%j stays', text => expect(scrub(text)).toBe(text))
})

describe('what is assigned to a secret name', () => {
  test.each([
    [JSON.stringify({ password: `it's-"secret"`, a: 'b' }), '{"password":"[redacted]","a":"b"}'],
    ['const apiToken = "hunter2hunter2"', 'const apiToken = "[redacted]"'],
    ["db.password: 'short'", "db.password: 'short'"],
    [`token = "abc\${name}def"`, `token = "abc\${name}def"`],
    ['{"client-secret": "hunter2hunter2"}', '{"client-secret": "[redacted]"}'],
    [JSON.stringify('{"API_KEY":"hunter2!"}'), String.raw`"{\"API_KEY\":\"[redacted]\"}"`],
    ['DB_PASSWORD=hunter2-hunter2-x', 'DB_PASSWORD=[redacted]'],
    ['password=hunter2-hunter', 'password=hunter2-hunter'],
    [
      'A=1\nDB_PASSWORD=cat API_KEY=$KEY MAX_TOKENS=4096',
      'A=1\nDB_PASSWORD=[redacted] API_KEY=$KEY MAX_TOKENS=4096',
    ],
    ['secret = 1234567890123456', 'secret = 1234567890123456'],
    ['secret = process.env.MY_SECRET_NAME', 'secret = process.env.MY_SECRET_NAME'],
    ['secretFile: ~/.config/some-file-1', 'secretFile: ~/.config/some-file-1'],
    ['token = createTheToken12(user)', 'token = createTheToken12(user)'],
    // Within a text in JSON: its end and its line breaks end the value.
    [JSON.stringify({ m: 'TOKEN=hunter2-hunter2-x' }), '{"m":"TOKEN=[redacted]"}'],
    [
      JSON.stringify('TOKEN_URL=https://a.example/x\nTOKEN=hunter2-hunter2-x\nA=1'),
      String.raw`"TOKEN_URL=https://a.example/x\nTOKEN=[redacted]\nA=1"`,
    ],
    // What stays may hold another one.
    [
      'token_url=https://a.example/?secret=hunter2-hunter2-x',
      'token_url=https://a.example/?secret=[redacted]',
    ],
  ])('%j', (text, clean) => expect(scrub(text)).toBe(clean))
})

test('what the application knows is hidden however it is written, the longest first', () => {
  remember('VAULT_ENTRY', 'registered-elsewhere')
  setScrubValue('support code', ['PLV-ABCD-2345', 'ABCD-2345', 'ABCD2345', 'ABCD234'])
  const remove = registerScrubSource('mcp token', () => 'local.mcp(token)')
  registerScrubSource('broken', () => {
    throw new Error('not there')
  })
  expect(scrub('plv-abcd-2345, abcd-2345, Abcd2345; ABCD234; LOCAL.mcp(token) registered-elsewhere')).toBe(
    '[redacted support code], [redacted support code], [redacted support code]; ABCD234; [redacted mcp token] [redacted VAULT_ENTRY]',
  )
  clearScrubValues()
  expect(scrub('ABCD2345 local.mcp(token)')).toBe('ABCD2345 [redacted mcp token]')
  remove()
  expect(scrub('local.mcp(token)')).toBe('local.mcp(token)')
})

test('pictures pass', () => {
  const picture = { type: 'image', mimeType: 'image/png', data: `ghp_${'a'.repeat(30)}` } as const
  expect(scrubContent([picture, { type: 'text', text: JWT }])).toEqual([
    picture,
    { type: 'text', text: '[redacted jwt]' },
  ])
})

test('a text that was made to be slow is read in time', () => {
  setScrubValue('id token', JWT)
  const pieces = [
    KEY('', 'BEGIN'),
    '-----BEGIN PRIVATE KEYPRIVATE KEY1',
    `${KEY('', 'BEGIN')}\n`,
    'PRIVATE KEY',
    'a.',
    'a.b://c:',
    '://a:b',
    'eyJ-',
    'eyJabcdefgh.',
    '.eyJabcdefgh',
    'sk-',
    'bearer ',
    'token',
    'token=',
    'token="',
    'token=\\\\\\"x',
    'token=/',
    'token:a.',
    'ghp_',
    'mysql -p',
    'mysql -pa ',
    'curl "a',
    'curl -u "a:',
    'curl x"curl x"',
    'PGPASSWORD="',
    '--token x"',
    '--token ',
    ' -p',
    '\\',
    '+',
    '\n',
    ' ',
    'a',
    '-',
    '1',
  ]
  const starts = [
    '',
    'token',
    'token=',
    'token="',
    'token=\\"',
    'bearer ',
    'eyJ',
    'mysql ',
    'a://b:',
    `${KEY('', 'BEGIN')}\n `,
    '-----BEGIN ',
  ]
  const slow = starts.flatMap(start =>
    pieces.flatMap(piece => {
      const text = start + piece.repeat(2 ** 18 / piece.length)
      const begun = performance.now()
      scrub(text)
      const ms = performance.now() - begun
      return ms > 1000 ? [`${start}${piece}…: ${ms}`] : []
    }),
  )
  expect(slow).toEqual([])
})
