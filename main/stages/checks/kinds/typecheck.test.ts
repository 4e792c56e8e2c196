/*
 * Runs the type check against small products written to disk, and compares the outcome it gives
 * with the one expected. A test writes a product's files, often adds programs of its own under
 * `node_modules/.bin`, builds a context for the root and awaits `typecheck.run`. Several tests
 * then change the same folder and run again, so their steps depend on the order they stand in. The
 * last two tests need no product: they give compiler output straight to `tscErrors`.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testContext, testProduct } from '../for-tests'
import { tscErrors } from './tsc-errors'
import { typecheck } from './typecheck'

/**
 * Passed to `testProduct` where a test needs the real compiler. The tests without it bring a shell
 * script or a Node.js script that prints what a compiler would.
 */
const TOOLS = { tools: ['typescript'] }
const FAST = { types: [], lib: ['es5'], skipLibCheck: true }

/** As the usual templates write it: what stands between the two slashes and stars is no comment. */
const SOLUTION = `{
  // The projects are in their own files.
  "files": [],
  "references": [{ "path": "./tsconfig.app.json" }, { "path": "packages/mail" }],
  "compilerOptions": { "paths": { "@/*": ["./src/*"] } },
  "exclude": ["**/dist",],
}`
const WRONG = 'export const price: string = 1\n'

test('every project behind a tsconfig.json without files is checked', async () => {
  const root = testProduct(
    {
      // This script would look at nothing.
      'package.json': { name: 'shop', scripts: { typecheck: 'tsc --noEmit -p .' } },
      'tsconfig.json': SOLUTION,
      'tsconfig.app.json': { include: ['src'], compilerOptions: FAST },
      'src/pay.ts': `${WRONG}export const item: { name: string } = { name: 2 }\n`,
      'packages/mail/tsconfig.json': { files: [], references: [{ path: './tsconfig.lib.json' }] },
      'packages/mail/tsconfig.lib.json': { compilerOptions: FAST },
      'packages/mail/send.ts': WRONG,
    },
    TOOLS,
  )
  const { context } = await testContext(root)
  // `files` lists only the two projects that have code, not the two that merely refer to them.
  // Neither refers to another, so the command has `-p` for both and no `--build`.
  expect(await typecheck.run(context)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '3 type errors in 2 files',
    findings: [
      { severity: 'high', file: 'src/pay.ts', line: 1, rule: 'TS2322' },
      { file: 'src/pay.ts', line: 2, rule: 'TS2322' },
      { file: 'packages/mail/send.ts', line: 1 },
    ],
    config: {
      tool: expect.stringMatching(/^tsc \d/),
      files: ['tsconfig.app.json', 'packages/mail/tsconfig.lib.json'],
      command: expect.stringMatching(
        /-p tsconfig\.app\.json .*&& tsc .*-p packages\/mail\/tsconfig\.lib\.json/,
      ),
    },
  })
  // Both files must be put right, since one remaining error would still fail the check. The
  // context stays the same, so this also shows that a second run reads the code anew.
  for (const path of ['src/pay.ts', 'packages/mail/send.ts']) {
    writeFileSync(join(root, path), 'export const price = 1\n')
  }
  expect(await typecheck.run(context)).toMatchObject({
    hasLooked: true,
    status: 'passed',
    summary: 'No type errors (2 projects)',
    findings: [],
  })
})

// The root's project includes `src` alone. `server` has its own settings, so its error must be
// found; `tools` has none, so it can only be reported as unchecked, which is why `hasLooked` is
// false. In the third case the script ends well without doing anything, because `docs` has no such
// script and `--if-present` forgives that.
test.each([
  ['by the compiler', {}],
  ['by a script', { typecheck: 'tsc --noEmit --strict' }],
  ['by a script that runs nothing', { typecheck: 'npm run typecheck --workspaces --if-present' }],
])('what the root’s project leaves out is checked by its own: %s', async (_, scripts) => {
  const root = testProduct(
    {
      'package.json': { name: 'shop', workspaces: ['docs'], scripts },
      'docs/package.json': {},
      'tsconfig.json': { include: ['src'], compilerOptions: FAST },
      'src/pay.ts': 'export const a = 1\n',
      'src/old/tsconfig.json': {},
      'src/old/a.ts': '',
      'server/tsconfig.json': { compilerOptions: FAST },
      'server/serve.ts': WRONG,
      'tools/package.json': { name: 'tools' },
      'tools/seed.ts': WRONG,
    },
    TOOLS,
  )
  // The check goes by the files that git knows when it looks for a product's TypeScript, so they
  // are staged first.
  execFileSync('git', ['add', '.'], { cwd: root })
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    summary: expect.stringMatching(/^No type errors · server: 1 type error in 1 file · tools: No tsconfig/),
    findings: [{ file: 'server/serve.ts', line: 1, rule: 'TS2322' }, { rule: 'plovin.missing.typescript' }],
  })
})

// The root's script succeeds for both packages, and the one of `api` even has "tsc" in its text,
// but `echo` checks nothing. The error in `api/pay.ts` only comes to light if the compiler is run
// there as well.
test('a package whose script only says something is checked by itself', async () => {
  const own = (typecheck: string) => ({ scripts: { typecheck } })
  const root = testProduct(
    {
      'package.json': {
        workspaces: ['web', 'api'],
        scripts: { typecheck: 'npm run typecheck --workspaces' },
      },
      'web/package.json': own('tsc --noEmit'),
      'web/tsconfig.json': { compilerOptions: FAST },
      'api/package.json': own('echo tsc'),
      'api/tsconfig.json': { compilerOptions: FAST },
      'web/pay.ts': 'export const a = 1\n',
      'api/pay.ts': WRONG,
    },
    TOOLS,
  )
  execFileSync('git', ['add', '.'], { cwd: root })
  // The pattern is anchored at both ends: `web` was covered by the script and must not be listed
  // again.
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    status: 'failed',
    summary: expect.stringMatching(/^No type errors · api: 1 type error in 1 file$/),
    findings: [{ file: 'api/pay.ts', line: 1, rule: 'TS2322' }],
  })
})

// `shop` sees `mail` only through the declarations in `mail/dist`. At first there are none, so the
// compiler answers with TS6305 and `checkProjects` repeats the run with `--build --force`. That
// build compiles `mail` too, yet its error must count once: two errors in all.
test('projects that use each other are built first', async () => {
  const compilerOptions = { ...FAST, composite: true, outDir: 'dist' }
  const root = testProduct(
    {
      'package.json': {},
      '.gitignore': 'dist\n',
      'tsconfig.json': { files: [], references: [{ path: 'mail' }, { path: 'shop' }] },
      'mail/tsconfig.json': { compilerOptions },
      'mail/send.ts': `${WRONG}export const cost = 2\n`,
      'shop/tsconfig.json': { compilerOptions, references: [{ path: '../mail' }] },
      'shop/pay.ts': `import { cost } from '../mail/send'\nexport const total: string = cost\n`,
    },
    TOOLS,
  )
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '2 type errors in 2 files',
    findings: [
      { file: 'mail/send.ts', line: 1 },
      { file: 'shop/pay.ts', line: 2 },
    ],
  })
  // What was built then says something else.
  writeFileSync(join(root, 'mail/send.ts'), `export const cost = '2'\n`)
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    hasLooked: true,
    status: 'passed',
    findings: [],
  })
})

test('components are checked by those who can read them', async () => {
  // This program lists no files that it has read. Its "Files:   81" is the only sign that it read
  // any, and `compile` takes the count of 81 from that line.
  const vue = testProduct({
    'package.json': {},
    'tsconfig.json': {},
    'node_modules/.bin/vue-tsc': `#!/bin/sh\necho 'src/App.vue(3,7): error TS2322: No.'\necho 'Files:   81'\nexit 2\n`,
  })
  // The script is started as a program, so it needs the permission to be executed.
  chmodSync(join(vue, 'node_modules/.bin/vue-tsc'), 0o755)
  expect(await typecheck.run((await testContext(vue)).context)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    findings: [{ file: 'src/App.vue', line: 3 }],
  })
  const check = 'svelte-kit sync && svelte-check'
  // All three scripts contain the same check, but `watch` would never end and `deploy` would do
  // more than check. The expected rule `script.check` shows that the plain one was picked.
  const scripts = { watch: `${check} --watch`, deploy: `${check} && touch deployed`, check }
  const svelte = testProduct({ 'package.json': { scripts }, 'tsconfig.json': {} }, TOOLS)
  for (const [name, code] of Object.entries({ 'svelte-kit': 0, 'svelte-check': 1 })) {
    // The folder `.bin` must exist already, as `writeFileSync` creates none; here it comes with
    // `TOOLS`. `svelte-check` fails without a word, so there is no type error to show, and the
    // script itself becomes the finding.
    writeFileSync(join(svelte, 'node_modules/.bin', name), `#!/bin/sh\nexit ${code}\n`, { mode: 0o755 })
  }
  expect(await typecheck.run((await testContext(svelte)).context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'script.check' }],
  })
})

test('errors in components have their file, and none is passed over unread', async () => {
  const root = testProduct(
    {
      'package.json': { scripts: { typecheck: 'tsc --noEmit' } },
      'tsconfig.json': { compilerOptions: FAST },
      'src/pay.ts': '',
      'src/Pay.svelte': '<script lang="ts">\n  let price: number = "3"\n</script>',
      'src/Plain.svelte': '<p>3</p>',
      'node_modules/.bin/svelte-check': '#!/bin/sh\nnode node_modules/svelte-check/run.js',
      'node_modules/svelte-check/run.js': `console.log(process.cwd() + '/src/Pay.svelte:2:7\\nError: No. (ts)')
process.exit(1)`,
    },
    TOOLS,
  )
  chmodSync(join(root, 'node_modules/.bin/svelte-check'), 0o755)
  // `svelte-check` is installed, but no script runs it, and `tsc` doesn't read such files. The
  // full stop right after `src/Pay.svelte` in the hint proves that `Plain.svelte`, which has no
  // TypeScript, isn't named.
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    status: 'needs_review',
    findings: [
      {
        title: 'The types in .svelte files aren’t checked',
        fixHint: expect.stringContaining('over them: src/Pay.svelte.'),
      },
    ],
  })
  const scripts = { typecheck: 'tsc --noEmit', check: 'svelte-check' }
  writeFileSync(join(root, 'package.json'), JSON.stringify({ scripts }))
  // Now a script runs it. The output has an absolute path on one line and the message on the next;
  // the finding must have the path within the repository, and the title without "(ts)".
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    status: 'failed',
    summary: '1 type error in 1 file',
    findings: [{ title: 'No.', file: 'src/Pay.svelte', line: 2 }],
  })
})

// `Route` is declared nowhere until `next typegen` has written `routes.d.ts`, so the check passes
// only if that runs before the compiler. The script writes nothing for any other argument.
test('the types that Next.js writes are there', async () => {
  const root = testProduct(
    {
      'package.json': {},
      'tsconfig.json': { compilerOptions: FAST },
      'src/page.ts': 'export const page: Route = 1\n',
      'node_modules/.bin/next': `#!/bin/sh\n[ "$1" = typegen ] && echo 'type Route = 1' >routes.d.ts\n`,
    },
    TOOLS,
  )
  chmodSync(join(root, 'node_modules/.bin/next'), 0o755)
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({ status: 'passed' })
})

// The error in `src/pay.ts` must never show up, because none of the three settings includes that
// file. The third reads only `vite.config.ts`, which `productFiles` leaves out as a configuration
// file.
test('a compiler that had nothing to read has checked nothing', async () => {
  const root = testProduct(
    { 'package.json': {}, 'src/pay.ts': WRONG, 'lib/a.ts': '', 'vite.config.ts': 'export default {}' },
    TOOLS,
  )
  execFileSync('git', ['add', 'src', 'lib'], { cwd: root })
  const outcomes = []
  for (const config of [
    // The compiler says so itself only when there are no references.
    { include: ['source'], references: [{ path: './lib' }] },
    { include: ['source'] },
    { include: ['*.config.ts'] },
  ]) {
    writeFileSync(join(root, 'tsconfig.json'), JSON.stringify(config))
    // A project that others refer to must be `composite`. It is also checked by itself, hence the
    // "lib: No type errors" at the end of each summary.
    writeFileSync(join(root, 'lib/tsconfig.json'), '{ "compilerOptions": { "composite": true } }')
    const { hasLooked, status, summary, findings } = await typecheck.run((await testContext(root)).context)
    outcomes.push([hasLooked, status, summary, findings.map(({ rule }) => rule)])
  }
  expect(outcomes).toEqual(
    [
      ['TypeScript looks at no file of the product', 'needs_review', ['plovin.missing.typescript']],
      ['The typecheck failed', 'failed', ['tsc']],
      ['TypeScript looks at no file of the product', 'needs_review', ['plovin.missing.typescript']],
    ].map(([summary, status, rules]) => [false, status, `${summary} · lib: No type errors`, rules]),
  )
  // With the compiler gone but settings still there, the check fails. Once the settings are gone
  // too, the same rule only asks for a review.
  rmSync(join(root, 'lib/tsconfig.json'))
  rmSync(join(root, 'node_modules'), { recursive: true })
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'plovin.missing.typescript' }],
  })
  rmSync(join(root, 'tsconfig.json'))
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    findings: [{ rule: 'plovin.missing.typescript' }],
  })
  // The files stay on disk and only leave git's index. That alone turns the product into one
  // without TypeScript, which passes.
  execFileSync('git', ['rm', '--quiet', '--cached', 'src/pay.ts', 'lib/a.ts'], { cwd: root })
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    hasLooked: true,
    status: 'passed',
    sub: 'not TypeScript',
  })
})

// Both would end well without looking at a type. The script must not be taken for a check, and
// `noCheck` is overruled by the `--noCheck false` that `checkProjects` adds.
test.each([
  ['a script that only says which compiler there is', { scripts: { typecheck: 'tsc --version' } }, {}],
  ['settings that have nothing checked', {}, { noCheck: true }],
])('types aren’t checked by %s', async (_, pack, compilerOptions) => {
  const root = testProduct(
    {
      'package.json': { name: 'shop', devDependencies: { typescript: '7' }, ...pack },
      'tsconfig.json': { include: ['pay.ts'], compilerOptions },
      'pay.ts': 'export const price: string = 1\n',
    },
    { tools: ['typescript'] },
  )
  expect(await typecheck.run((await testContext(root)).context)).toMatchObject({
    status: 'failed',
    findings: [{ rule: 'TS2322', file: 'pay.ts' }],
  })
})

// The script named `tsc` is a decoy that would end with code 3; `check-types` has to be chosen
// instead.
test('the product’s own script checks its types; what it said before it was killed isn’t all', async () => {
  const root = testProduct({
    'package.json': { name: 'shop', scripts: { tsc: 'exit 3', 'check-types': 'node check.js' } },
    'tsconfig.json': {},
    'check.js': `console.log("src/pay.ts(3,1): error TS1: No.")\nprocess.exitCode = 2`,
  })
  const run = async () => typecheck.run((await testContext(root)).context)
  expect(await run()).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '1 type error in 1 file',
    config: { command: 'npm run check-types', settings: [{ label: 'Script', value: 'node check.js' }] },
  })
  // `process.abort()` ends the script by a signal, where `exitCode = 2` let it come to its own
  // end. The error printed before still counts, but a second finding says that the run was cut
  // short.
  writeFileSync(join(root, 'check.js'), `console.log("src/pay.ts(3,1): error TS1: No.")\nprocess.abort()`)
  expect(await run()).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'TS1' }, { rule: 'script.check-types' }],
  })
})

// Eight indented lines follow the first error and six are kept, "Type 0" to "Type 5". The "(1)" in
// the file name isn't mistaken for a position, since that needs two numbers with a comma. The
// empty line and the "x" aren't indented, so the second error gets neither.
test('an error’s indented lines belong to it, in both of the compiler’s forms', () => {
  const more = Array.from({ length: 8 }, (_, at) => `  Type ${at}`)
  const output = [
    'src/a (1).ts(2,3): error TS2322: No.',
    ...more,
    'src/b.ts:7:1 - error TS7: Neither.',
    '',
    'x',
  ]
  expect(tscErrors(output.join('\n'))).toEqual([
    {
      file: 'src/a (1).ts',
      line: 2,
      code: 'TS2322',
      message: 'No.',
      more: more.slice(0, 6).map(text => text.trim()),
    },
    { file: 'src/b.ts', line: 7, code: 'TS7', message: 'Neither.', more: [] },
  ])
})

test.each([
  ['src/pay.astro:2:7 - error ts(2322): No.', 'TS2322'],
  ['1798982356730 ERROR "src/pay.astro" 2:7 "No."', null],
  [
    '1798982356950 {"type":"ERROR","filename":"src/pay.astro","start":{"line":1},"message":"No.","code":2322}',
    'TS2322',
  ],
  ['src/pay.astro:2:7\nError: No. (ts)', null],
])('the compilers for components are understood: %s', (output, code) => {
  expect(tscErrors(output)).toEqual([{ file: 'src/pay.astro', line: 2, code, message: 'No.', more: [] }])
})
