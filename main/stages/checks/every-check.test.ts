// What holds for all checks: whatever their tool does in place of its work, it proves nothing. Each scene passes with a tool
// that works, whose report is still there when the next one fails.

import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { CheckContext, CheckDefinition } from './records'
import { ALL_DEFS } from './suite'
import { testContext, testProduct } from './testing'

/** Instead of the work, as Node.js runs it. */
const TROUBLES = {
  crashes: `console.error('TypeError: x is undefined'); process.exit(1)`,
  'is killed at its work': `console.log('src/pay.js:1:1: No (x)'); process.kill(process.pid, 'SIGKILL')`,
  'prints nothing': '',
  'runs out of time': 'setInterval(() => {}, 1000)',
}

interface Scene {
  key: CheckDefinition['key']
  files: Record<string, string | object>
  /** Where the tool stands in the product. */
  tool: string
  /** What it does when it works. `out` is the file that it was told to write. */
  works: string
  /** What it does when there was nothing for it to look at. */
  idles?: string
  /** A script has no other way to say that all is well. */
  silent?: boolean
}

const PRODUCT = { 'src/pay.js': 'export const price = 1\n' }
const bin = (name: string) => `node_modules/.bin/${name}`
const scripted = (name: string) => ({
  'package.json': { name: 'shop', scripts: { [name]: 'node tool.cjs' } },
})
const depending = (name: string) => ({ 'package.json': { name: 'shop', devDependencies: { [name]: '1' } } })

const tests = (ran: number) =>
  `write({ numTotalTests: ${ran}, numPassedTests: ${ran}, testResults: [${ran ? '{ name: "a", status: "passed" }' : ''}] })`

const SCENES: Record<string, Scene> = {
  ESLint: {
    ...{ key: 'lint', files: { 'eslint.config.js': '' }, tool: bin('eslint') },
    works: `write([{ filePath: process.cwd() + '/src/pay.js', messages: [], errorCount: 0, warningCount: 0 }])`,
    idles: 'write([])',
  },
  Biome: {
    ...{ key: 'lint', files: { 'biome.json': {} }, tool: bin('biome') },
    works: `console.log('Checked 20 files in 3ms. No fixes applied.')`,
    idles: `console.log('Checked 1 file in 3ms. No fixes applied.')`,
  },
  'the lint script': { key: 'lint', files: scripted('lint'), tool: 'tool.cjs', works: '', silent: true },
  'the compiler': {
    ...{ key: 'typecheck', files: { 'package.json': {}, 'tsconfig.json': {} }, tool: bin('tsc') },
    works: `console.log('Files:   90')`,
    idles: `console.log('Files:    0')`,
  },
  'the typecheck script': {
    ...{ key: 'typecheck', files: { ...scripted('typecheck'), 'tsconfig.json': {} }, tool: 'tool.cjs' },
    ...{ works: '', silent: true },
  },
  Vitest: {
    ...{ key: 'unit', files: depending('vitest'), tool: bin('vitest') },
    ...{ works: tests(3), idles: tests(0) },
  },
  Jest: {
    ...{ key: 'unit', files: depending('jest'), tool: bin('jest') },
    ...{ works: tests(3), idles: `console.error('No tests found, exiting with code 1'); process.exit(1)` },
  },
  'the test script': {
    ...{ key: 'unit', files: scripted('test'), tool: 'tool.cjs', works: '', silent: true },
    idles: `console.log('# tests 0\\n# pass 0')`,
  },
}

const toolOf = (work: string) => `#!/usr/bin/env node
const out = process.argv.map((arg, at, all) => arg === '--output-file' ? all[at + 1] : /^--outputFile=(.*)/.exec(arg)?.[1]).find(Boolean)
const write = report => require('node:fs').writeFileSync(out, JSON.stringify(report))
if (process.argv.includes('--version')) console.log('1.2.3')
else { ${work} }
`

async function attempt({ key, tool }: Scene, root: string, work: string, more: Partial<CheckContext> = {}) {
  mkdirSync(dirname(join(root, tool)), { recursive: true })
  writeFileSync(join(root, tool), toolOf(work))
  chmodSync(join(root, tool), 0o755)
  const { context } = await testContext(root, more)
  return ALL_DEFS.find(def => def.key === key)!.run(context)
}

test.each(Object.entries(SCENES))('%s passes only with proof', async (_, scene) => {
  const root = testProduct({ ...PRODUCT, 'package.json': {}, ...scene.files })
  expect(await attempt(scene, root, scene.works)).toMatchObject({
    looked: true,
    status: 'passed',
    findings: [],
  })
  const troubles = { ...TROUBLES, ...(scene.idles !== undefined && { 'looks at nothing': scene.idles }) }
  for (const [trouble, work] of Object.entries(troubles)) {
    if (scene.silent && !work) continue
    const limit = trouble === 'runs out of time' ? { timeoutMs: 2000 } : {}
    const { looked, status, findings } = await attempt(scene, root, work, limit)
    expect({ trouble, looked, passed: status === 'passed', findings: findings.length }).toEqual({
      ...{ trouble, looked: false, passed: false, findings: 1 },
    })
  }
})
