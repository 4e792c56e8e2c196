import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testTools } from '../../../integrations/for-tests'
import { testContext, testProduct } from '../for-tests'
import { semgrep } from './semgrep'

const CODE = { 'src/pay.js': 'const a = 1\n  eval(input)\n', 'src/cart.js': '' }

async function setUp(programs: string[], files: Record<string, string> = CODE) {
  const tools = testTools(...programs)
  const root = testProduct(files)
  const { context, lines } = await testContext(root, { shellEnv: tools.env })
  // Other calls of the programs, such as the removal of a container, are left out by the word
  // "scan" with blanks around it.
  const scans = () => tools.calls().filter(({ call }) => call.includes(' scan '))
  return { tools, root, context, lines, scans }
}

/**
 * The outcome when the cause lies outside the repository: its rule is one for the setup, not for
 * the code.
 */
const setup = { hasLooked: false, status: 'failed', findings: [{ rule: 'plovin.setup.semgrep' }] }

test('what Semgrep reports are findings, and nothing is one that it reported before', async () => {
  const { tools, root, context, lines, scans } = await setUp(['semgrep'])
  const outcome = await semgrep.run(context)
  expect(outcome).toMatchObject({
    hasLooked: true,
    status: 'needs_review',
    summary: '1 finding (1 high)',
    findings: [
      {
        severity: 'high',
        title: 'Eval detected',
        file: 'src/pay.js',
        line: 2,
        snippet: '  eval(input)',
        rule: 'javascript.browser.security.eval-detected',
        fixHint: 'Runs any text as code.',
      },
    ],
    output: { links: [{ url: 'https://semgrep.dev/r/javascript.browser.security.eval-detected' }] },
    config: {
      tool: 'Semgrep 1.140.0',
      command: expect.stringMatching(/^semgrep scan --config p\/default /),
      settings: [{ value: 'p/default (Semgrep Registry)' }, { value: 'semgrep CLI' }, { label: 'Excluded' }],
    },
  })

  // The first run has left a report with a finding. Both of these scans end without writing one,
  // so if the old file were still there, its finding would come back as new.
  tools.plan('semgrep scan', { stderr: 'Failed to download the rules\n', code: 2 }, { signal: 'SIGKILL' })
  expect(await semgrep.run(context)).toMatchObject(setup)
  expect(await semgrep.run(context)).toMatchObject(setup)

  const rules = 'rules:\n  - id: no-eval\n'
  // The product now has rules of its own. The name `no-eval` has no dot, so it gets no link.
  writeFileSync(join(root, '.semgrep.yml'), rules)
  expect(await semgrep.run(context)).toMatchObject({
    findings: [{ rule: 'no-eval', title: 'No eval' }],
    output: { links: [] },
    config: { files: ['.semgrep.yml'], settings: [{ value: '.semgrep.yml' }, {}, {}] },
  })
  // The same kind of failure has the rule `semgrep` now, since the product's own rule file may be
  // the cause.
  tools.plan('semgrep scan', { stderr: 'Invalid rule\n', code: 7 })
  expect(await semgrep.run(context)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'semgrep', snippet: 'Invalid rule' }],
  })
  expect(lines.some(({ text }) => text.startsWith('$ semgrep scan '))).toBe(true)
  // One scan with a finding, two that failed, and two with the product's own rules.
  expect(scans()).toHaveLength(5)
})

test('a scan that broke off, or had no file, proves nothing', async () => {
  const { tools, root, context } = await setUp(['semgrep'], { 'src/cart.js': '' })
  expect(await semgrep.run(context)).toMatchObject({ status: 'passed', summary: 'No findings in 1 file' })
  // Scan errors are added to the summary, while the exit code still says that the scan is
  // complete.
  tools.set('semgrep', { errors: [{ message: 'Timeout when running no-eval on src/cart.js' }] })
  expect(await semgrep.run(context)).toMatchObject({ summary: 'No findings in 1 file, 1 scan error' })
  tools.set('semgrep', { code: 2 })
  expect(await semgrep.run(context)).toMatchObject(setup)
  tools.set('semgrep', {})
  // Without the folder there is no file left to scan, which must not look like a pass.
  rmSync(join(root, 'src'), { recursive: true })
  expect(await semgrep.run(context)).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    findings: [{ rule: 'plovin.missing.semgrep' }],
  })
})

test('without the program, its image scans the checkout, and no container is left', async () => {
  const { tools, root, context, scans } = await setUp(['docker'])
  // Docker is there, but it doesn't have the image yet.
  expect(await semgrep.run(context), 'offline').toMatchObject(setup)
  tools.set('docker', { images: ['semgrep/semgrep'] })
  expect(await semgrep.run(context)).toMatchObject({
    hasLooked: true,
    status: 'needs_review',
    findings: [{ file: 'src/pay.js' }],
    config: { settings: [{}, { value: 'Docker (semgrep/semgrep)' }, {}] },
  })
  const { call } = scans().at(-1)!
  const name = /--name (plovin-ci-product-\S+)/.exec(call)?.[1]
  // The checkout is mounted at /src, so the report's path below starts with /src as well.
  expect(call).toContain(
    `--label plovin.purpose=ci -v ${root}:/src -w /src semgrep/semgrep semgrep scan --config p/default`,
  )
  expect(call).toContain('--output /src/.vask/testing/reports/semgrep.json .')
  // The last call removes the very container that the scan has named, even though the scan went
  // well.
  expect(tools.calls().at(-1)?.call).toBe(`docker rm -f -v ${name}`)

  // The hint mentions Docker because its program is there and only needs to be started.
  tools.set('docker', { off: true })
  const hint = /^Install it with .* Or start Docker/
  expect(await semgrep.run(context)).toMatchObject({
    hasLooked: false,
    summary: 'Semgrep isn’t installed on this computer',
    findings: [{ rule: 'plovin.setup.semgrep', fixHint: expect.stringMatching(hint) }],
  })
})
