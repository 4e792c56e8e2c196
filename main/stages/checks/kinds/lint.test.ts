import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { installTools, testContext, testProduct } from '../for-tests'
import { REPORTS_DIR } from '../outcome'
import { lint } from './lint'

/**
 * With "type": "module", Node.js reads eslint.config.js as an ES module, which its `export
 * default` needs.
 */
const PACKAGE = { name: 'shop', type: 'module' }
/**
 * One rule for each severity: an error of "no-debugger" becomes a medium finding, a warning of
 * "no-empty" a low one. The pattern takes in no TypeScript, which the cases with src/pay.ts rely
 * on.
 */
const CONFIG = `export default [{ files: ['**/*.js'], rules: { 'no-debugger': 'error', 'no-empty': 'warn' } }]\n`

test('ESLint’s messages are findings, and nothing else is', async () => {
  const root = testProduct(
    {
      'package.json': PACKAGE,
      'eslint.config.js': CONFIG,
      'src/pay.js': 'let a = 1\n  debugger\nif (a) {}\n',
      'src/torn.js': 'let = = 1\n',
    },
    { tools: ['eslint'] },
  )
  const { context } = await testContext(root)
  // A file in the folder for reports breaks a rule as well. It must not turn up, or there would be
  // a third error.
  writeFileSync(join(context.reports, 'trace.js'), 'debugger')
  const outcome = await lint.run(context)
  expect(outcome).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '2 errors, 1 warning in 2 files',
    tool: 'ESLint',
    findings: [
      { severity: 'medium', file: 'src/pay.js', line: 2, rule: 'no-debugger' },
      { severity: 'low', file: 'src/pay.js', line: 3, rule: 'no-empty' },
      { severity: 'high', file: 'src/torn.js', line: 1, rule: 'eslint.parse' },
    ],
    config: { tool: expect.stringMatching(/^ESLint \d+\./), files: ['eslint.config.js'] },
  })

  // The report of the attempt before is still there.
  writeFileSync(join(root, 'eslint.config.js'), 'export default [')
  // The same context is used again, so a run that read the old report would return the three
  // findings from above. The broken config has to win over it.
  expect(await lint.run(context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    summary: 'ESLint couldn’t run',
  })
})

test('without a rule, ESLint finds nothing in any code', async () => {
  // The config does name a rule, but one that is off counts as none. Otherwise the `debugger` in
  // pay.js would pass unnoticed.
  const root = testProduct(
    {
      'package.json': PACKAGE,
      'eslint.config.js': 'export default [{ rules: { "no-debugger": "off" } }]\n',
      'pay.js': 'debugger\n',
    },
    { tools: ['eslint'] },
  )
  // Makes a new context for each run, since the files change between the two.
  const result = async () => lint.run((await testContext(root)).context)
  expect(await result()).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    summary: 'ESLint has no rules',
  })
  // One folder may have them, and another none.
  const config = 'export default [{ files: ["src/**"], rules: { "no-debugger": "error" } }]\n'
  // The rule now holds for src only. The pay.js at the root still has its `debugger`, but no rule
  // applies there, so the result is a pass.
  writeFileSync(join(root, 'eslint.config.js'), config)
  mkdirSync(join(root, 'src'))
  // Even an empty file will do: it gives ESLint something to look at in the folder that has a
  // rule.
  writeFileSync(join(root, 'src/pay.js'), '')
  expect(await result()).toMatchObject({ hasLooked: true, status: 'passed' })
})

test('what was built here is no part of the product', async () => {
  // Two folders hold built code with a `debugger`: dist is ignored by Git, and out isn't, so only
  // `writtenByChecks` tells of it. If either were linted, the status would be "failed". The 2
  // files left are eslint.config.js and src/pay.js.
  const files = {
    'package.json': PACKAGE,
    'eslint.config.js': CONFIG,
    'src/pay.js': '',
    '.gitignore': 'dist\n',
    'dist/pay.js': 'debugger\n',
    'out/pay.js': 'debugger\n',
  }
  const root = testProduct(files, { tools: ['eslint'] })
  const { context } = await testContext(root, { writtenByChecks: async () => ['out'] })
  expect(await lint.run(context)).toMatchObject({ status: 'passed', summary: 'No problems in 2 files' })
})

test('without a linter at the root, each package has its own', async () => {
  const root = testProduct({
    'web/package.json': PACKAGE,
    'web/eslint.config.js': CONFIG,
    'web/src/pay.js': 'debugger\n',
    'api/package.json': { scripts: { lint: 'echo "Nothing yet"' } },
  })
  // ESLint is there for web only. The root has neither a linter nor a script, so the check turns
  // to the packages.
  installTools(join(root, 'web'), ['eslint'])
  const { context, lines } = await testContext(root)
  // The finding's path starts at the repository, with "web/" in front. The script of api only
  // prints something, so api is listed as not linted instead of adding a finding.
  expect(await lint.run(context)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: 'web: 1 error in 1 file',
    findings: [{ file: 'web/src/pay.js', line: 1, rule: 'no-debugger' }],
    output: { stats: expect.arrayContaining([{ label: 'Not linted', value: 'api', tone: null }]) },
  })
  // The log keeps the path as it is within the package, without "web/".
  expect(lines.map(({ text }) => text)).toContainEqual(
    expect.stringMatching(/^src\/pay\.js:1 .*\(no-debugger\)$/),
  )
})

test('a package whose script only says something is linted by itself', async () => {
  const own = (name: string, lint: string) => ({ ...PACKAGE, name, scripts: { lint } })
  // The root's script runs the scripts of both workspaces. In web that starts ESLint, so web is
  // covered. In api it only prints the words "eslint .", so no linter has reported from there and
  // api gets a look of its own.
  const root = testProduct({
    'package.json': { workspaces: ['web', 'api'], scripts: { lint: 'npm run lint --workspaces' } },
    'web/package.json': own('web', 'eslint .'),
    'web/eslint.config.js': CONFIG,
    'web/pay.js': '',
    'api/package.json': own('api', 'echo eslint .'),
    'api/eslint.config.js': CONFIG,
    'api/pay.js': 'debugger\n',
  })
  for (const dir of ['web', 'api']) installTools(join(root, dir), ['eslint'])
  // The two parts of the summary come from the root's script and from the separate look at api.
  // The `debugger` in api is found only by the second.
  expect(await lint.run((await testContext(root)).context)).toMatchObject({
    summary: 'The lint script passed · api: 1 error in 1 file',
    findings: [{ file: 'api/pay.js', rule: 'no-debugger' }],
  })
})

test('a link in place of ESLint’s report leads to nobody’s file', async () => {
  const files = { 'package.json': PACKAGE, 'eslint.config.js': CONFIG, 'src/pay.js': '', notes: 'mine' }
  const root = testProduct(files, { tools: ['eslint'] })
  const { context } = await testContext(root)
  // The link stands where ESLint's report goes. A report written through it would replace the text
  // of notes.
  symlinkSync(join(root, 'notes'), join(root, REPORTS_DIR, 'eslint.json'))
  expect(await lint.run(context)).toMatchObject({ status: 'passed', summary: 'No problems in 2 files' })
  // Without this, a run that overwrote notes and read its report back from there would still pass
  // the test.
  expect(readFileSync(join(root, 'notes'), 'utf8')).toBe('mine')
})

const TYPESCRIPT = { 'src/pay.ts': 'export const a: number = 1\n', 'tsconfig.json': {} }

// The last column ends the summary. In the second case ESLint does lint vite.config.js, but that
// is configuration. In the third it lints scripts/build.js, yet src/pay.ts matches no pattern of
// CONFIG, so the TypeScript goes unseen.
test.each([
  [
    'everything is ignored',
    `export default [{ ignores: ['src', '*'] }]\n`,
    TYPESCRIPT,
    'file of the product',
  ],
  ['only configuration is left', CONFIG, { 'vite.config.js': '', ...TYPESCRIPT }, 'file of the product'],
  ['its language isn’t known', CONFIG, { 'scripts/build.js': '', ...TYPESCRIPT }, 'TypeScript file'],
])('a product that ESLint doesn’t look at isn’t linted: %s', async (_, config, files, missing) => {
  const root = testProduct(
    { 'package.json': PACKAGE, 'eslint.config.js': config, ...files },
    { tools: ['eslint'] },
  )
  execFileSync('git', ['add', ...Object.keys(files)], { cwd: root })
  const outcome = await lint.run((await testContext(root)).context)
  expect(outcome).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    summary: `ESLint looks at no ${missing}`,
    findings: [{ rule: 'plovin.missing.linter' }],
  })
})

test('where Oxlint stands beside ESLint, both have to be content', async () => {
  // ESLint has one warning here, for the empty block. Its part of the outcome is thus
  // "needs_review" in all three rounds, and what changes comes from Oxlint.
  const files = { 'package.json': PACKAGE, 'eslint.config.js': CONFIG, 'src/pay.js': 'if (1) {}\n' }
  const root = testProduct(files, { tools: ['eslint'] })
  const problem = { message: 'No', code: 'eslint(no-var)', severity: 'error', filename: 'src/pay.js' }
  const outcomes = []
  // No problems, one error, and output that has no list of diagnostics. The last stands for an
  // Oxlint that couldn't run.
  for (const said of [
    { diagnostics: [] },
    { diagnostics: [{ ...problem, labels: [{ span: { line: 1 } }] }] },
    'Failed to parse',
  ]) {
    const program = join(root, 'node_modules/.bin/oxlint')
    // A shell script plays Oxlint. What it prints stands between single quotes, so none of the
    // texts above may contain one.
    writeFileSync(program, `#!/bin/sh\necho '${JSON.stringify(said)}'\n`, { mode: 0o755 })
    const { hasLooked, status, summary, findings } = await lint.run((await testContext(root)).context)
    outcomes.push([hasLooked, status, summary, ...findings.map(({ rule, line }) => `${rule} ${line}`)])
  }
  const summary = '1 warning in 1 file'
  // The worse of the two verdicts counts, and ESLint's finding stays in each case. "oxlint null"
  // is the finding about the failed run, which has no line.
  expect(outcomes).toEqual([
    [true, 'needs_review', summary, 'no-empty 1'],
    [true, 'failed', `${summary} · Oxlint: 1 problem`, 'no-empty 1', 'no-var 1'],
    [false, 'failed', `${summary} · Oxlint couldn’t run`, 'no-empty 1', 'oxlint null'],
  ])
})

test('ESLint lints TypeScript with a configuration of the old form, too', async () => {
  // src/pay.ts is given after the spread and so replaces the one in TYPESCRIPT. ESLint's own
  // parser can read `var a`, but not a type annotation.
  const files = {
    'package.json': {},
    '.eslintrc.json': { root: true, rules: { 'no-debugger': 'error' } },
    ...TYPESCRIPT,
    'src/pay.ts': 'var a\n',
  }
  const root = testProduct(files, { tools: ['eslint'] })
  // Set to "false", the variable has ESLint read .eslintrc.json instead of looking for
  // eslint.config.js.
  const shellEnv = { PATH: process.env.PATH, ESLINT_USE_FLAT_CONFIG: 'false' }
  const { context } = await testContext(root, { shellEnv })
  expect(await lint.run(context)).toMatchObject({ status: 'passed', summary: 'No problems in 1 file' })
})

test('Biome passes only what it has looked at and found nothing in', async () => {
  // Writes to `root`, which is declared only below, so it can't be called before that.
  const biome = (severity: string, includes = ['**']) =>
    writeFileSync(
      join(root, 'biome.json'),
      JSON.stringify({ files: { includes }, linter: { rules: { suspicious: { noDebugger: severity } } } }),
    )
  const root = testProduct(
    { 'package.json': PACKAGE, 'biome.json': {}, 'src/pay.js': 'debugger\n' },
    { tools: ['@biomejs/biome'] },
  )
  const { context } = await testContext(root)
  // Another check's report
  writeFileSync(join(context.reports, 'vitest.json'), JSON.stringify({ text: 'x'.repeat(2 ** 21) }))
  const outcomes = []
  // Each change replaces biome.json, and the context stays the same. The fourth leaves Biome with
  // package.json alone, which isn't enough to count as having looked. The fifth can't be parsed.
  for (const change of [
    () => biome('error'),
    () => biome('warn'),
    () => biome('off'),
    () => biome('error', ['docs/**', 'package.json']),
    () => writeFileSync(join(root, 'biome.json'), '{'),
  ]) {
    change()
    const { hasLooked, status, summary, findings } = await lint.run(context)
    outcomes.push([
      hasLooked,
      status,
      summary,
      ...findings.map(({ severity, rule }) => `${severity} ${rule}`),
    ])
  }
  expect(outcomes).toEqual([
    [true, 'failed', 'Biome reported problems', 'medium biome'],
    [true, 'needs_review', 'Biome reported problems', 'low biome'],
    [true, 'passed', 'Biome found no problems'],
    [false, 'needs_review', 'Biome looks at no file of the product', 'medium plovin.missing.linter'],
    [false, 'failed', 'Biome couldn’t run', 'high biome'],
  ])
})

test('without a linter of its own a product is linted by its script, or not at all', async () => {
  // No linter is installed, so eslint.config.js alone decides nothing and the script is run. The
  // line it prints is read as a finding.
  const root = testProduct({
    'package.json': { ...PACKAGE, scripts: { lint: 'node lint.js' } },
    'eslint.config.js': CONFIG,
    'src/pay.js': '',
    'lint.js': `console.log('src/pay.js:1:1: Unexpected var (no-var)'); process.exitCode = 1`,
  })
  expect(await lint.run((await testContext(root)).context)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    tool: 'npm run lint',
    summary: '1 problem in 1 file',
  })
  // As Oxlint has it; ESLint's own form names no file in the line of a problem.
  const framed = '  ⚠ eslint(no-debugger): Not allowed\\n   ╭─[src/pay.js:1:1]\\n 1 │ debugger\\n'
  // Both texts come with exit code 0, so only what they say can keep the check from passing. The
  // second names no file, which leaves one finding about the script as a whole.
  for (const [said, found] of [
    [
      `${framed}Found 1 warning and 0 errors.`,
      { title: 'Not allowed', file: 'src/pay.js', rule: 'no-debugger' },
    ],
    ['✖ 1 problem (0 errors, 1 warning)', { title: 'The lint script has warnings', rule: 'script.lint' }],
  ]) {
    // The text lands in a string literal of lint.js. That's why `framed` has its backslashes
    // doubled: a real line break would end the literal too early.
    writeFileSync(join(root, 'lint.js'), `console.log('${said}')`)
    expect(await lint.run((await testContext(root)).context)).toMatchObject({
      hasLooked: true,
      status: 'needs_review',
      findings: [{ severity: 'low', ...(found as object) }],
    })
  }
  // Whatever its script looks like: a linter has run, and found nothing.
  const program = join(root, 'node_modules/stylelint/bin.js')
  mkdirSync(dirname(program), { recursive: true })
  // Prints nothing, so that the check can't go by the output. It has to notice the program itself
  // and its exit code.
  writeFileSync(program, `process.exitCode = process.argv.includes('torn.css') ? 2 : 0`)
  const stylelint = 'node node_modules/stylelint/bin.js'
  // The second script hides the linter behind another script, and the third hides its exit code 2
  // behind `|| true`. With "--version" a linter starts but lints nothing, which counts as little
  // as "true" does.
  for (const [script, status, hasLooked] of [
    [`${stylelint} src`, 'passed', true],
    ['npm run -s lint:css || true', 'passed', true],
    [`${stylelint} torn.css || true`, 'failed', false],
    [`${stylelint} --version`, 'needs_review', false],
    ['true', 'needs_review', false],
  ] as const) {
    const scripts = { lint: script, 'lint:css': `${stylelint} src` }
    writeFileSync(join(root, 'package.json'), JSON.stringify({ ...PACKAGE, type: 'commonjs', scripts }))
    expect(await lint.run((await testContext(root)).context)).toMatchObject({ status, hasLooked })
  }
  // Now the script is gone as well. eslint.config.js is still there, but without a program it
  // doesn't count as a linter.
  writeFileSync(join(root, 'package.json'), '{}')
  expect(await lint.run((await testContext(root)).context)).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    summary: 'No linter is set up',
    findings: [{ severity: 'low', rule: 'plovin.missing.linter' }],
  })
})
