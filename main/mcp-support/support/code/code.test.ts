// What support may read of a shared project, and what it never sees.

import { appendFileSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { remember } from '../../../core/process'
import { cleanRelative } from './confine'
import { sharedProject } from './for-tests'
import { blockedReason } from './never-shared'
import { fileHasPrivateKey } from './private-key'
import { sliceLines } from './read-file'
import { assertSafeRoot } from './root'
import { hideSettings } from './settings-files'

test.each([
  ['src/main.ts', null],
  ['.env.example', null],
  ['config/.env.sample', null],
  ['docker/config.json', null],
  ['service-account.yaml', null],
  ['environment.ts', null],
  ['.env', 'environment file'],
  ['config/.env.local', 'environment file'],
  ['.ENV.PRODUCTION', 'environment file'],
  ['prod.env', 'environment file'],
  ['.envrc', '.envrc holds credentials'],
  ['a/.GIT/config', 'inside .git/'],
  ['a/.ssh', '.ssh is never shared'],
  ['a\\.aws\\credentials', 'inside .aws/'],
  ['id_rsa.pub', 'key or credentials file'],
  ['.yarnrc.yml', 'key or credentials file'],
  ['tls/server.PEM', 'key or secrets file'],
  ['deploy/.docker/config.json', 'Docker credentials'],
  ['my-service-account.json', 'cloud credentials'],
  ['terraform.tfstate.backup', 'Terraform state'],
  // The same files, as some file systems take them.
  ['.npmrc.', '.npmrc holds credentials'],
  ['server.key . .', 'key or secrets file'],
  ['.git /config', 'inside .git/'],
  ['.e\u200dnv', 'environment file'],
  ['．ｅｎｖ', 'environment file'],
  ['.\u017fsh/config', 'inside .ssh/'],
  ['.\u00dfh/config', 'inside .ssh/'],
  ['server.\u212aey', 'key or secrets file'],
])('%s: %s', (path, reason) => expect(blockedReason(path)).toBe(reason))

test.each([
  [undefined, ''],
  ['./', ''],
  ['src/./lib//x/', 'src/lib/x'],
  ['a/../../b', 'outside_checkout'],
  ['..', 'outside_checkout'],
  ['/etc/passwd', 'outside_checkout'],
  ['C:x', 'outside_checkout'],
  ['\\x', 'outside_checkout'],
  ['\\\\host\\share', 'outside_checkout'],
  ['a\0b', 'invalid_args'],
  [7, 'invalid_args'],
  ['a'.repeat(1001), 'invalid_args'],
])('the path %j is %s', (input, clean) => {
  for (const windows of [false, true]) {
    const read = () => {
      try {
        return cleanRelative(input, windows)
      } catch (error) {
        return (error as { code: string }).code
      }
    }
    expect(read()).toBe(clean)
  }
})

test('on Windows a path has two separators and no streams', () => {
  expect(cleanRelative('a\\b', true)).toBe('a/b')
  expect(cleanRelative('a\\b', false)).toBe('a\\b')
  expect(() => cleanRelative('.env::$DATA', true)).toThrow('path can’t contain “:” on Windows.')
})

test.each([
  ['/', 'root of the disk'],
  ['/home/ines', 'home folder'],
  ['/home', 'home folder'],
  ['/home/ines/data/services/shop', 'own data folder'],
  ['/home/ines/data', 'own data folder'],
  ['/home/ines/shop', null],
  ['/home/ines/data-of-the-shop', null],
])('a checkout at %s: %s', async (root, reason) => {
  const checked = assertSafeRoot(root, { home: '/home/ines', userData: '/home/ines/data' })
  if (reason) await expect(checked).rejects.toThrow(reason)
  else await checked
})

const KEY = [
  '-----BEGIN RSA PRIVATE KEY-----',
  ...Array(12).fill('MIIEpAIBAAKCAQEA'),
  '-----END RSA PRIVATE KEY-----',
]
const keyWith = (line: string) => [...KEY.slice(0, 6), line, ...KEY.slice(6)].join('\n')

test.each([
  ['.env.example', 'DB_USER=ines\nDB_PASS=kitten # old', 'DB_USER=ines\nDB_PASS=[redacted]'],
  ['compose.yml', '  POSTGRES_PASSWORD: cat\n  PORT: 80', '  POSTGRES_PASSWORD: [redacted]\n  PORT: 80'],
  ['a/app.json', '{ "user": "x", "apiKey": "cat" }', '{ "user": "x", "apiKey": [redacted]'],
  ['a.yaml', 'token: |\n  one\n\n  two\nname: x', 'token: |\n  [redacted]\n\n  [redacted]\nname: x'],
  ['a.yaml', 'secrets:\n  - one\n  db:\n    file: x', 'secrets:\n  [redacted]\n  db:\n    file: x'],
  ['a.yaml', 'a:\n  tokens:\n  - cat\n  ports:\n  - 80', 'a:\n  tokens:\n  [redacted]\n  ports:\n  - 80'],
  ['a.yaml', 'passwords:\n  ines: cat\nport: 80', 'passwords:\n  ines: [redacted]\nport: 80'],
  [
    'a.json',
    '{\n  "tokens": [\n    "cat"\n  ],\n  "passwords": {\n    "ines": "cat"\n  },\n  "port": 80\n}',
    '{\n  "tokens": [\n    [redacted]\n  ],\n  "passwords": {\n    "ines": [redacted]\n  },\n  "port": 80\n}',
  ],
  [
    'a.ini',
    '[passwords]\nines = cat\n[ports]\nweb = 80',
    '[passwords]\nines = [redacted]\n[ports]\nweb = 80',
  ],
  [
    'k8s/web.yaml',
    '- name: PORT\n  value: 80\n- name: DB_PASSWORD\n  value: cat',
    '- name: PORT\n  value: 80\n- name: DB_PASSWORD\n  value: [redacted]',
  ],
  [
    'k8s/web.yaml',
    '- value: 80\n  name: PORT\n- value: cat\n  name: DB_PASSWORD',
    '- value: 80\n  name: PORT\n- value: [redacted]\n  name: DB_PASSWORD',
  ],
  [
    'main.tf',
    'variable "db_password" {\n  default = "cat"\n}',
    'variable "db_password" {\n  default = [redacted]\n}',
  ],
  ['web.config', '<add key="DbPassword" value="cat" />', '<add key="DbPassword" value=[redacted]'],
  [
    'Info.plist',
    '<key>API_KEY</key>\n<string>cat</string>\n<key>PORT</key>\n<string>80</string>',
    '<key>API_KEY</key>\n<string>[redacted]\n<key>PORT</key>\n<string>80</string>',
  ],
  ['Dockerfile', 'ENV DB_PASSWORD cat\nENV PORT 80', 'ENV DB_PASSWORD [redacted]\nENV PORT 80'],
  [
    'redis.conf',
    'requirepass cat\n# Passwords are long\nport 80',
    'requirepass [redacted]\n# Passwords are long\nport 80',
  ],
  [
    'compose.yml',
    'command: redis-server --requirepass cat\nports: []',
    'command: redis-server --requirepass [redacted]\nports: []',
  ],
  ['a.yaml', 'tokens: [cat,\n  dog]\nport: 80', 'tokens: [redacted]\n  [redacted]\nport: 80'],
  ['a.yaml', 'pass: "cat\n  dog"\nport: 80', 'pass: [redacted]\n  [redacted]\nport: 80'],
  ['compose.yml', '  APP_KEY: cat\n  DB_PW: cat', '  APP_KEY: [redacted]\n  DB_PW: [redacted]'],
  [
    'k8s/secret.yaml',
    'data:\n  key: Y2F0\nkind: Secret\n---\nkind: ConfigMap\ndata:\n  key: x',
    'data:\n  [redacted]\nkind: Secret\n---\nkind: ConfigMap\ndata:\n  key: x',
  ],
  [
    'shop/settings.py',
    "DB = {'PASSWORD': 'cat', 'PORT': '80'}\nSECRET_KEY = environ.get('SECRET_KEY', 'cat')",
    "DB = {'PASSWORD': '[redacted]', 'PORT': '80'}\nSECRET_KEY = environ.get('SECRET_KEY', '[redacted]')",
  ],
  ['wp-config.php', "define('DB_PASSWORD', 'cat');", "define('DB_PASSWORD', '[redacted]');"],
  ['wp-config.php', "define( 'AUTH_SALT',         'cat' );", "define( 'AUTH_SALT',         '[redacted]' );"],
  ['config.py', 'SECRET_KEY: str = "cat"', 'SECRET_KEY: str = "[redacted]"'],
  ['config.py', 'TOKEN = """\ncat\n"""\nPORT = 80', 'TOKEN = """\n[redacted]\n"""\nPORT = 80'],
  [
    'a.toml',
    'password = """\ncat\ndog"""\nport = 80',
    'password = [redacted]\n[redacted]\n[redacted]\nport = 80',
  ],
  [
    'main.tf',
    'password = <<EOT\nno EOT yet\ncat\nEOT\nport = 80',
    'password = [redacted]\n[redacted]\n[redacted]\nEOT\nport = 80',
  ],
  ['appsettings.json', '{"Jwt": {"Key": "cat"}}', '{"Jwt": {"Key": [redacted]'],
  [
    'appsettings.json',
    '"Jwt": {\n  "Issuer": "me",\n  "Key": "cat"\n},\n"Sort": {\n  "Key": "name"\n}',
    '"Jwt": {\n  "Issuer": "me",\n  "Key": [redacted]\n},\n"Sort": {\n  "Key": "name"\n}',
  ],
  ['a.toml', '[jwt]\nkey = "cat"\n[sort]\nkey = "a"', '[jwt]\nkey = [redacted]\n[sort]\nkey = "a"'],
])('of the settings in %s, no secret’s value is shown: %j', (path, text, shown) =>
  expect(hideSettings(path, text)).toBe(shown),
)

test.each([
  ['package-lock.json', '"js-tokens": "^4.0.0"'],
  ['package.json', '"jsonwebtoken": "^9.0.0",\n"passport": "0.7.0"'],
  ['.github/workflows/ci.yml', 'permissions:\n  id-token: write\nsecrets: inherit'],
  ['ci.yml', `token: \${{ secrets.NPM_TOKEN }}\npersist-credentials: false`],
  ['compose.yml', `DB_PASSWORD: \${DB_PASSWORD}\nAPI_TOKEN: ""`],
  ['llm.yaml', 'max_tokens: 4096\ntokenizer: bert\nbypass: all\ncompass: north'],
  ['auth.toml', 'password_min_length = 8\ntoken_ttl = "15m"'],
  ['tokens.json', '"tokens": {\n  "primary": "#ff8800"\n}'],
  ['nginx.conf', 'server_tokens off;\nproxy_pass http://app:3000;\nssl_certificate_key /etc/tls/site.key;'],
  ['main.tf', 'master_password = var.db_password'],
  ['openapi.yaml', 'password:\n  type: string\n  format: password'],
  ['config.ts', `const token = process.env.TOKEN ?? \`\${a}b\``],
  ['src/a.ts', 'const password = "cat"'],
])('of the settings in %s, what is no secret stays: %j', (path, text) =>
  expect(hideSettings(path, text)).toBe(text),
)

test.each([
  'a',
  ' ',
  'token',
  'token: ',
  'token="',
  'token="""',
  'jwt:{',
  "token='a",
  'max-',
  '${{ ',
  '_key',
  '(',
  '\n',
  '---\n',
])('settings that are made of %j are read in time', piece => {
  const begun = performance.now()
  for (const path of ['a.yaml', 'config.ts']) {
    for (const start of ['', 'token: ', 'token: "', 'token: [', 'jwt:']) {
      hideSettings(path, `${start}${piece.repeat(2 ** 18 / piece.length)}x`)
    }
  }
  expect(performance.now() - begun).toBeLessThan(20_000)
})

test('of a settings file, support sees the changes as git has them, and no value whose name stands far away', async () => {
  const shop = sharedProject()
  const ports = Array.from({ length: 9 }, (_, at) => `  - ${8000 + at}`)
  const file = (port: string, token: string) =>
    ['ports:', ...ports, `  - ${port}`, ...ports, 'tokens:', ...ports, `  - ${token}`, ''].join('\n')
  shop.commit('app.yaml', file('80', 'kitten'))
  shop.write('app.yaml', file('81', 'puppy'))
  const patch = await shop.ask('git_diff')
  const asGit = shop.git('diff').replace(/(@@ .+ @@).*/g, '$1')
  const [, ofPorts] = asGit.split(/^(?=@@)/m)
  expect(patch).toContain(ofPorts)
  const hidden = Array.from('   -+', mark => `${mark}  [redacted]\n`)
  expect(patch).toContain(`@@ -28,4 +28,4 @@\n${hidden.join('')}`)
  expect(await shop.ask('search', { query: '- ', path: 'app.yaml' })).toMatch(/:11: {3}- 81\n/)
  expect(await shop.ask('search', { query: 'puppy' })).toMatch(/^0 hits/)
})

test('a key is found wherever it stands in a file', async () => {
  const { elsewhere, writeElsewhere } = sharedProject()
  const across = writeElsewhere('across', 'x'.repeat(1024 * 1024 - 12) + KEY.join('\n'))
  expect(await fileHasPrivateKey(across)).toBe(true)
  const plain = writeElsewhere('plain', 'x'.repeat(1024 * 1024 + 12))
  expect(await fileHasPrivateKey(plain)).toBe(false)
  expect(await fileHasPrivateKey(plain, 1024)).toBe(true)
  expect(await fileHasPrivateKey(elsewhere)).toBe(true)
  expect(await fileHasPrivateKey(join(elsewhere, 'missing'))).toBe(true)
})

test('nothing that is never shared comes out, neither by its name nor through git', async () => {
  const shop = sharedProject()
  shop.commit('notes.txt', keyWith('FirstPartOfTheKey'))
  shop.write('.env', 'PASSWORD=never-to-be-seen\n')
  shop.write('old.txt', 'never-to-be-seen\n')
  shop.git('add', '--all')
  shop.git('commit', '--quiet', '--message', 'Add all')
  shop.git('mv', '.env', 'settings.txt')
  shop.git('mv', 'old.txt', 'server.pem')
  shop.commit('notes.txt', keyWith('SecondPartOfTheKey'))
  shop.commit('settings.txt', 'harmless now\n')
  shop.write('notes.txt', keyWith('ThirdPartOfTheKey'))
  shop.write('.ENV.local', 'PASSWORD=never-to-be-seen\n')
  symlinkSync('.ENV.local', join(shop.path, 'link.txt'))
  const secret = /never-to-be-seen|PartOfTheKey/

  // The change is in the middle of the key, far from the line that gives it away.
  for (const args of [
    {},
    { base: 'HEAD~2' },
    { base: 'HEAD~2', head: 'HEAD' },
    { base: 'HEAD~2', head: 'HEAD~1' },
  ]) {
    const patch = await shop.ask('git_diff', args)
    expect(patch).toContain('diff --git — notes.txt: withheld (it holds a private key)')
    expect(patch).toContain('  notes.txt (holds a private key)')
    expect(patch).not.toMatch(secret)
    expect(patch).not.toMatch(/\.env\b|server\.pem/i)
  }
  expect(await shop.ask('git_diff', { base: 'HEAD~2', head: 'HEAD~1' })).toContain(
    '  settings.txt (renamed from or to a file that is never shared)\n',
  )
  for (const query of ['never-to-be-seen', 'PartOfTheKey']) {
    expect((await shop.ask('search', { query })).replace(`“${query}”`, '')).not.toMatch(secret)
  }
  expect(await shop.ask('search', { query: 'PartOfTheKey' })).toContain('1 file(s) withheld')
  expect(await shop.ask('read_file', { path: 'notes.txt' })).toBe(
    'blocked_path: notes.txt holds a private key: it is never shared.',
  )
  expect(await shop.ask('read_file', { path: 'link.txt' })).toBe(
    'blocked_path: link.txt is never shared (environment file).',
  )
  expect(await shop.ask('git_log', { path: '.env' })).toBe(
    'blocked_path: .env is never shared (environment file).',
  )
  const { entries } = await shop.json('git_status')
  expect(entries).toContainEqual({ code: '??', path: '.ENV.local', blocked: true })
})

test('a project that isn’t shared is refused before anything else', async () => {
  const shop = sharedProject()
  for (const [name, args] of [
    ['git_log', { ref: '--output=x' }],
    ['read_file', {}],
    ['list_dir', { depth: 9 }],
  ] as const) {
    expect(await shop.ask(name, args, 'p2')).toMatch(/^permission_off: The person hasn’t allowed/)
  }
  expect(await shop.ask('git_status', {}, '../p1')).toBe('invalid_args: projectId has an unexpected format.')
})

test('a folder is listed in order, and never through links or into what is blocked', async () => {
  const shop = sharedProject()
  for (const file of ['src/a/b/c.txt', 'node_modules/x/index.js', '.env']) shop.write(file, 'text')
  symlinkSync('src', join(shop.path, 'link'))
  const { entries, truncated } = await shop.json('list_dir', { depth: 3 })
  expect(truncated).toBe(false)
  expect(entries).toEqual([
    { path: '.env', type: 'file', blocked: true },
    { path: '.git', type: 'dir', blocked: true },
    { path: 'link', type: 'symlink' },
    { path: 'node_modules', type: 'dir', notExpanded: true },
    { path: 'README.md', type: 'file', bytes: 7 },
    { path: 'src', type: 'dir' },
    { path: 'src/a', type: 'dir' },
    { path: 'src/a/b', type: 'dir', notExpanded: true },
  ])
  for (let at = 0; at < 1001; at++) writeFileSync(join(shop.path, 'src/a', `${at}.txt`), '')
  const full = await shop.json('list_dir', { path: 'src', depth: 2 })
  expect([full.entries.length, full.truncated]).toEqual([1000, true])
  expect(await shop.ask('list_dir', { path: 'README.md' })).toBe(
    'invalid_args: README.md is a file: use code_read_file.',
  )
})

test('a file is read by lines', async () => {
  const shop = sharedProject()
  shop.write('long.txt', Array.from({ length: 3000 }, (_, at) => `line ${at + 1}\n`).join(''))
  const first = await shop.ask('read_file', { path: 'long.txt' })
  expect(first).toMatch(/^long\.txt · \d+ bytes · lines 1–400 of 3000 · next: startLine=401\n {2}1│ line 1\n/)
  expect(first).toMatch(/\n400│ line 400\n$/)
  expect(await shop.ask('read_file', { path: 'long.txt', startLine: 9000 })).toMatch(
    /lines 3000–3000 of 3000\n3000│ line 3000\n$/,
  )
  shop.write('empty.txt', '')
  expect(await shop.ask('read_file', { path: 'empty.txt' })).toBe(
    'empty.txt · 0 bytes · lines 1–1 of 1\n1│ \n',
  )

  writeFileSync(join(shop.path, 'latin.txt'), Buffer.from('caf\u00e9', 'latin1'))
  shop.write('binary.txt', 'a\0b')
  shop.write('large.txt', 'x'.repeat(5 * 1024 * 1024 + 1))
  mkdirSync(join(shop.path, 'folder'))
  expect(
    await Promise.all(
      ['latin.txt', 'binary.txt', 'large.txt', 'folder', './', 'none'].map(path =>
        shop.ask('read_file', { path }),
      ),
    ),
  ).toEqual([
    'binary_file: latin.txt isn’t UTF-8 text.',
    'binary_file: binary.txt is a binary file.',
    'too_large: large.txt is 5242881 bytes (the limit is 5 MiB).',
    'invalid_args: folder is a folder: use code_list_dir.',
    'invalid_args: path names the checkout itself: use code_list_dir.',
    'not_found: none isn’t in the checkout.',
  ])
})

test('as many long lines are shown as there is room for', () => {
  const { last, next, body } = sliceLines(`${'x'.repeat(2000)}\n`.repeat(400), 1, 400)
  expect([last, next]).toEqual([57, 58])
  expect(body.length).toBeLessThanOrEqual(116_000)
  expect(sliceLines('x'.repeat(2003), 1, 1).body).toMatch(/x… \[3 more characters on this line\]\n$/)
})

test('differences are those of git, in conflicts and with odd names too', async () => {
  const shop = sharedProject()
  shop.commit('price.txt', 'one\n')
  shop.git('checkout', '--quiet', '-b', 'other')
  shop.commit('price.txt', 'theirs\n')
  shop.git('checkout', '--quiet', 'main')
  shop.commit('price.txt', 'ours\n')
  shop.commit('été "8".txt', 'before\n')
  shop.commit('kind.txt', 'before\n')
  expect(() => shop.git('merge', 'other')).toThrow()
  shop.write('été "8".txt', 'after\n')
  shop.git('rm', '--quiet', '--cached', 'kind.txt')
  const patch = await shop.ask('git_diff')
  expect(patch).toMatch(/^worktree vs index · 2 files changed\nU\tprice\.txt\nM\tété "8"\.txt\n\n/)
  expect(patch).toMatch(/\n ours\n\+=======\n\+theirs\n/)
  expect(patch).toMatch(/\n-before\n\+after\n/)
  expect(patch).not.toContain('* Unmerged')
  expect(await shop.ask('git_diff', { staged: true })).toMatch(/U\tprice\.txt\n/)

  expect(await shop.ask('git_diff', { head: 'main' })).toBe(
    'invalid_args: head needs base (diff base..head).',
  )
  for (const ref of ['--output=x', 'main..other', 'HEAD:price.txt', 'a b']) {
    expect(await shop.ask('git_log', { ref })).toMatch(/^invalid_args: ref must be a branch/)
  }
  expect(await shop.ask('git_log', { ref: 'nowhere' })).toBe(
    'not_found: No commit named nowhere in this checkout.',
  )
  expect((await shop.json('git_log', { ref: 'HEAD@{0}', limit: 1 })).entries).toHaveLength(1)
})

test('of many changed files all are named, and the first 300 shown', async () => {
  const shop = sharedProject()
  const name = (at: number) => `${'folder'.repeat(5)}/${String(at).padStart(3, '0')}.txt`
  for (let at = 0; at < 350; at++) shop.write(name(at), 'before\n')
  shop.git('add', '--all')
  for (let at = 0; at < 350; at++) appendFileSync(join(shop.path, name(at)), 'after\n')
  const patch = await shop.ask('git_diff')
  expect(patch).toMatch(/^worktree vs index · 350 files changed \(cut: narrow with path or use stat\)\n/)
  expect(patch.match(/^M\t/gm)).toHaveLength(350)
  expect(patch.match(/^diff --git /gm)).toHaveLength(300)
})

test('a search says what it left out', async () => {
  const shop = sharedProject()
  shop.write('a.txt', 'a (b\n'.repeat(4))
  shop.write('b.txt', `${'a (b\n'.repeat(4)}--flag\n`)
  shop.write('.env.example', 'a (b\n')
  const found = await shop.ask('search', { query: 'a (', maxResults: 5 })
  expect(found).toMatch(
    /^5 hits for text “a \(” \(more not shown: narrow the query or path\)\na\.txt:1: a \(b\n/,
  )
  expect(await shop.ask('search', { query: 'a (', path: 'a.txt' })).toMatch(
    /^4 hits for text “a \(” in a\.txt\n/,
  )
  expect(await shop.ask('search', { query: 'a (', regex: true })).toMatch(
    /^invalid_args: The pattern isn’t valid: /,
  )
  expect(await shop.ask('search', { query: '--FLAG', ignoreCase: true })).toContain('b.txt:5: --flag')
  expect(await shop.ask('search', { query: 'nowhere to be found' })).toMatch(/^0 hits for /)
})

test('whether a search finds anything tells nothing of what is hidden', async () => {
  const shop = sharedProject()
  shop.write('keys.txt', `key sk_live_${'a1'.repeat(8)}\nno key\n`)
  shop.write('notes.txt', keyWith('PartOfTheKey'))
  const found = async (query: string, args = {}) =>
    (await shop.ask('search', { query, ...args })).replace(`“${query}”`, '')
  const guesses = [
    ['sk_live_a1', 'sk_live_b1', {}],
    ['SK_LIVE_a1', 'SK_LIVE_b1', { ignoreCase: true }],
    ['sk_live_a|^key', 'sk_live_b|^key', { regex: true }],
    ['sk_live_a|no', 'sk_live_b|no', { regex: true, maxResults: 1 }],
    ['PartOfTheKey', 'PartOfNoKey', {}],
  ] as const
  for (const [right, wrong, args] of guesses) expect(await found(right, args)).toBe(await found(wrong, args))
  expect(await found('key')).toContain('keys.txt:1: key [redacted api key]\nkeys.txt:2: no key')
})

test('a secret of several lines is hidden between line numbers and in patches as well', async () => {
  const shop = sharedProject()
  const settings = 'host: db.example\nword: harbour light\nuser: ines'
  remember('DB_SETTINGS', settings)
  shop.write('README.md', `A shop\n${settings}\nThe end\n`)
  const mark = '[redacted DB_SETTINGS]'
  expect(await shop.ask('read_file', { path: 'README.md' })).toContain(
    `1│ A shop\n2│ ${mark}\n3│ ${mark}\n4│ ${mark}\n5│ The end`,
  )
  expect(await shop.ask('git_diff')).toContain(` A shop\n+${mark}\n+The end`)
})

test('only the folder that the user has allowed is read', async () => {
  const shop = sharedProject()
  shop.repositories.findCheckout = async () => ({ path: shop.path, display: '~/Private' })
  expect(await shop.ask('read_file', { path: 'README.md' })).toMatch(/^permission_off: .+ another folder now/)
  expect(await shop.json('roots')).toMatchObject({ projects: [{ root: '~/Plovin/shop', checkout: false }] })
})
