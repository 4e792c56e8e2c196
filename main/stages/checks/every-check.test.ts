// What holds for all checks: whatever their tool does in place of its work, it proves nothing, and nothing that was found
// before is gone. Each scene passes with a tool that works, whose report is still there when the next one fails.

import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { TurnStep } from '../../../test/doubles/programs'
import { isAlive } from '../../core/process'
import { testTools } from '../../integrations/for-tests'
import type { FindingRecord } from '../common/records'
import { finding } from './findings/finding'
import { reconcile } from './findings/reconcile'
import { testContext, testProduct } from './for-tests'
import { testReviews } from './kinds/review/for-tests'
import { connectSonarQube } from './kinds/sonar/for-tests'
import type { CheckKey, CheckOutcome } from './records'
import { ALL_DEFS } from './suite'

/** Instead of the work, as Node.js runs it. */
const TROUBLES = {
  crashes: `console.error('TypeError: x is undefined'); process.exit(1)`,
  'is killed at its work': `console.log('src/pay.js:1:1: No (x)'); process.kill(process.pid, 'SIGKILL')`,
  'prints nothing': '',
  'can’t tell': `console.log('Done.'); if (out) require('node:fs').writeFileSync(out, '{ "results": [')`,
  'is stopped': `
    const server = ['-e', 'setInterval(() => {}, 1000)']
    const { pid } = require('node:child_process').spawn(process.execPath, server, { detached: true, stdio: 'ignore' })
    require('node:fs').writeFileSync('server.pid', String(pid))
    setInterval(() => {}, 1000)`,
}

/**
 * "works" is the one deed after which a check may pass.
 */
type Deed = 'works' | 'looks at nothing' | keyof typeof TROUBLES

/**
 * One tool, or one way of running it, that a check can meet.
 */
interface Scene {
  key: CheckKey
  /** What the tool may do in place of its work. */
  deeds: readonly Deed[]
  /** What is found also when all is well. */
  lacks?: readonly string[]
  /**
   * Prepares the product once. The function it returns makes one attempt per call, in the same
   * place, so what an earlier attempt has written is there for the next.
   */
  begin(): Promise<(deed: Deed) => Promise<CheckOutcome>>
}

interface ToolScene {
  /**
   * Contents by path. These go over the standard files, so a scene can bring its own package.json.
   */
  files: Record<string, string | object>
  /** Where the tool stands in the product, whose "bin" is on the search path. */
  tool: string
  /** What it does when it works. `out` is the file that it was told to write. */
  works: string
  /** What it does when there was nothing for it to look at. */
  idles?: string
  /** The tool's exit code is all that it has to say. */
  silent?: boolean
  lacks?: readonly string[]
  /**
   * Runs once, before the tool is put in place, for services that the check needs to have
   * connected.
   */
  begins?(): Promise<void>
}

/**
 * Makes a scene in which a small script stands where the real tool would be. The check itself is
 * the real one from the suite, and for each deed the script is written anew with other contents.
 */
function withTool(key: CheckKey, { files, tool, works, idles, silent, lacks, begins }: ToolScene): Scene {
  // The order of these keys is the order of the attempts: "works" comes first and leaves its
  // report behind before the troubles begin.
  const doing: Partial<Record<Deed, string>> = { works, 'looks at nothing': idles, ...TROUBLES }
  // Leaves out deeds that the scene has no script for. A tool that speaks by its exit code alone
  // can't show these two troubles: both end with code 0, which is its way to say that all is well.
  const can = (deed: Deed) =>
    doing[deed] !== undefined && !(silent && (deed === 'prints nothing' || deed === 'can’t tell'))
  return {
    key,
    lacks,
    deeds: (Object.keys(doing) as Deed[]).filter(can),
    async begin() {
      const root = testProduct({ 'src/pay.js': 'export const price = 1\n', 'package.json': {}, ...files })
      const shellEnv = { PATH: `${join(root, 'bin')}:${process.env.PATH}`, HOME: root }
      await begins?.()
      mkdirSync(dirname(join(root, tool)), { recursive: true })
      return async deed => {
        writeFileSync(join(root, tool), toolOf(doing[deed]!))
        // The tools are started by their path, which takes the right to execute.
        chmodSync(join(root, tool), 0o755)
        // A new one for each attempt, since a signal that was aborted stays aborted.
        const stop = new AbortController()
        const { context } = await testContext(root, { shellEnv, signal: stop.signal })
        // Not awaited yet: the attempt has to be under way when it is stopped below.
        const running = ALL_DEFS.find(def => def.key === key)!.run(context)
        if (deed === 'is stopped') {
          // Throws while the file is missing, and gives 0 while it is still empty. `waitFor` tries
          // again in both cases, so the stop comes after the tool has started its server.
          const server = () => Number(readFileSync(join(root, 'server.pid'), 'utf8'))
          await vi.waitFor(() => expect(server()).toBeGreaterThan(0), { interval: 20 })
          stop.abort()
          await running
          // The tool started the server detached, in a process group of its own, so ending the
          // tool's group alone would miss it. The check's promise may settle only when the server
          // is gone too.
          expect(isAlive(server()), 'What the tool has left running').toBe(false)
        }
        return running
      }
    },
  }
}

/**
 * Wraps a deed into a program. `out` is found in the environment or behind one of the spellings
 * "--output x", "--output-file x" and "--outputFile=x", and is undefined when the check asked for
 * no file. The question for the version is answered in any case, so that the trouble strikes at
 * the work itself and not before it.
 */
const toolOf = (work: string) => `#!/usr/bin/env node
const args = process.argv.slice(2)
const out = process.env.PLAYWRIGHT_JSON_OUTPUT_FILE ??
  args.map((arg, at) => /^--output(?:-file)?$/.test(arg) ? args[at + 1] : /^--outputFile=(.*)/.exec(arg)?.[1]).find(Boolean)
const write = report => require('node:fs').writeFileSync(out, JSON.stringify(report))
if (args.includes('--version')) console.log('1.2.3')
else { ${work} }
`

const bin = (name: string) => `node_modules/.bin/${name}`
/**
 * A product whose own npm script is the tool. By default it succeeds without a word. Scenes whose
 * script has to print something override `works` and `silent`, and must do so after the spread.
 */
const scripted = (name: string) => ({
  tool: 'tool.cjs',
  works: '',
  silent: true,
  files: { 'package.json': { name: 'shop', scripts: { [name]: 'node tool.cjs' } } },
})
/**
 * The test command names the runner's file, so the check can tell from it which runner the product
 * uses.
 */
const testedBy = (program: string) => ({
  'package.json': { name: 'shop', scripts: { test: `node node_modules/${program}` } },
})

/** Jest tells its results to the processor that it is given. */
const jestTells = (results: string) =>
  `require(args.find(arg => arg.startsWith('--testResultsProcessor=')).slice(23))({ testResults: [${results}] })`
/**
 * As much of Vitest as the check needs. `startVitest` asks the plugin it is given for its
 * reporter, makes that global, and then loads the deed, which reports through it. So the deed runs
 * inside the process that called `startVitest`. vitest.mjs is empty, as it is there for the test
 * command to name.
 */
const VITEST = {
  'node_modules/vitest/package.json': { version: '4.0.0', exports: { './node': './node.mjs' } },
  'node_modules/vitest/vitest.mjs': '',
  'node_modules/vitest/node.mjs': `import { createRequire } from 'node:module'
export const parseCLI = () => ({ filter: [], options: {} })
export const startVitest = (mode, filter, options, { plugins }) => {
  globalThis.reporter = plugins[0].config({}).test.reporters.at(-1)
  createRequire(import.meta.url)('./tool.cjs')
}`,
}

/**
 * A Playwright report with one passed scenario, or, for 0, with a spec file that has none. The
 * list and the statistics agree with each other in both.
 */
const scenarios = (ran: number) => {
  const spec = `{ title: 'opens', tests: [{ status: 'expected', results: [{ status: 'passed' }] }] }`
  return `write({ suites: [{ title: 'a.spec.js', specs: [${ran ? spec : ''}] }], stats: { expected: ${ran} } })`
}

/**
 * A Semgrep report without results or errors, so the scanned paths are what tells work from
 * idling.
 */
const scanned = (...paths: string[]) =>
  `write({ results: [], errors: [], paths: { scanned: ${JSON.stringify(paths)} } })`

const SCANNER = join(import.meta.dirname, '../../../test/doubles/sonar-scanner.mjs')
/**
 * Runs the scanner's double within the tool's process. Extra arguments go behind those of the
 * check.
 */
const scanOf = (...more: string[]) =>
  `import(${JSON.stringify(SCANNER)}).then(scanner => scanner.default({ args: [...args, ...${JSON.stringify(more)}] }))`

/**
 * The same deeds, played by an agent. "works" and "looks at nothing" give the same answer, and
 * differ in whether a tool was used before it. The killed agent has given a valid answer already,
 * which must not count, and "can’t tell" has text where the list of findings belongs.
 */
const ANSWER: Partial<Record<Deed, TurnStep[]>> = {
  works: [{ tool: { name: 'Glob', output: 'README.md' } }, { say: '```json\n{ "findings": [] }\n```' }],
  'looks at nothing': [{ say: '```json\n{ "findings": [] }\n```' }],
  crashes: [{ exit: 1 }],
  'is killed at its work': [{ say: '```json\n{ "findings": [] }\n```' }, { die: 'SIGKILL' }],
  'prints nothing': [],
  'can’t tell': [
    { tool: { name: 'Glob', output: 'README.md' } },
    { say: '```json\n{ "findings": "none" }\n```' },
  ],
  'is stopped': [{ hang: true }],
}

/**
 * Several scenes may share a key, because a check reads each kind of tool in another way. The
 * names appear in the titles of the tests.
 */
const SCENES: Record<string, Scene> = {
  ESLint: withTool('lint', {
    files: { 'eslint.config.js': '' },
    tool: bin('eslint'),
    works: `write([{ filePath: process.cwd() + '/src/pay.js', messages: [], errorCount: 0, warningCount: 0 }])`,
    idles: 'write([])',
  }),
  Biome: withTool('lint', {
    files: { 'biome.json': {} },
    tool: bin('biome'),
    works: `console.log('Checked 20 files in 3ms. No fixes applied.')`,
    idles: `console.log('Checked 1 file in 3ms. No fixes applied.')`,
  }),
  'The lint script': withTool('lint', {
    ...scripted('lint'),
    silent: false,
    works: `console.log('Checked 3 files in 3ms')`,
  }),
  'The compiler': withTool('typecheck', {
    files: { 'tsconfig.json': {} },
    tool: bin('tsc'),
    works: `console.log('Files:   90')`,
    idles: `console.log('Files:    0')`,
  }),
  'The typecheck script': withTool('typecheck', {
    ...scripted('typecheck'),
    tool: 'node_modules/typescript/bin/tsc',
    files: {
      'package.json': { name: 'shop', scripts: { typecheck: 'node node_modules/typescript/bin/tsc' } },
      'tsconfig.json': {},
    },
  }),
  Vitest: withTool('unit', {
    files: { ...testedBy('vitest/vitest.mjs'), ...VITEST },
    tool: 'node_modules/vitest/tool.cjs',
    works: `reporter.onFinished([{ filepath: 'a.js', tasks: [{ name: 'pays', result: { state: 'pass' } }] }])`,
    idles: 'reporter.onFinished()',
  }),
  Jest: withTool('unit', {
    files: testedBy('jest/bin/jest.js'),
    tool: 'node_modules/jest/bin/jest.js',
    works: jestTells(`{ testFilePath: 'a.js', testResults: [{ fullName: 'pays', status: 'passed' }] }`),
    idles: jestTells(''),
  }),
  'The test script': withTool('unit', {
    ...scripted('test'),
    silent: false,
    works: `const n = 3; console.log('# tests ' + n + '\\n# pass ' + n)`,
    idles: `console.log('# tests 0\\n# pass 0')`,
  }),
  // Docker itself: see its own tests, which have an engine.
  'The build script': withTool('build', { ...scripted('build'), lacks: ['plovin.missing.dockerfile'] }),
  Semgrep: withTool('semgrep', {
    files: {},
    tool: 'bin/semgrep',
    works: scanned('src/pay.js'),
    idles: scanned(),
  }),
  SonarQube: withTool('sonarqube', {
    files: {},
    tool: 'bin/sonar-scanner',
    works: scanOf(),
    idles: scanOf('-Dsonar.sources=bin'),
    // The tools are set up before the connection is made.
    async begins() {
      testTools()
      await connectSonarQube()
    },
  }),
  Playwright: withTool('playwright', {
    files: { 'playwright.config.js': '' },
    tool: bin('playwright'),
    works: scenarios(1),
    idles: scenarios(0),
  }),
  'The agent’s review': {
    key: 'llm_review',
    deeds: Object.keys(ANSWER) as Deed[],
    // Needs no script on disk: the turn is planned before each review, and the pattern accepts any
    // question. Here a short time limit ends the hanging agent, where the other scenes abort the
    // signal.
    async begin() {
      const { review, planTurn } = await testReviews()
      return async deed => {
        planTurn(/./, ANSWER[deed]!)
        return (await review({}, deed === 'is stopped' ? { timeoutMs: 300 } : {})).outcome
      }
    },
  },
}

// Compares sets in both directions: a new check without a scene fails here, and so does a scene
// whose check has left the suite. Keys that occur twice don't matter.
test('no check is missing here', () => {
  expect(new Set(Object.values(SCENES).map(({ key }) => key))).toEqual(
    new Set(ALL_DEFS.map(({ key }) => key)),
  )
})

/**
 * An open finding from before, which no attempt reports again. Whether it closes shows if the
 * attempt counts as proof.
 */
const EARLIER: FindingRecord = {
  ...finding({ severity: 'high', title: 'Pays twice', rule: 'no-twice' }),
  id: 'fnd_1',
  snippet: null,
  resolution: 'open',
  resolutionReason: null,
  resolvedBy: null,
  resolvedAt: null,
  autoDismissed: false,
  superseded: false,
}

test.each(Object.entries(SCENES))('%s passes only with proof', async (_, { begin, deeds, lacks = [] }) => {
  const attempt = await begin()
  const outcomes = []
  // One after the other, not in parallel: the attempts share a folder, and each replaces the tool
  // of the one before.
  for (const deed of deeds) {
    const { hasLooked, status, findings } = await attempt(deed)
    // `found` is empty whatever the check reported, and nothing is blind or carried over, so
    // `hasLooked` alone decides whether the earlier finding is gone.
    const { gone } = reconcile([EARLIER], {
      found: [],
      noun: '',
      hasLooked,
      blind: [],
      carry: new Map(),
    })
    // What the product lacks is reported on good attempts too, and would hide whether the trouble
    // itself was reported.
    const own = findings.filter(({ rule }) => !lacks.includes(rule ?? ''))
    outcomes.push({ deed, passed: status === 'passed', findings: own.length, closes: gone.length })
  }
  // Trouble has to give exactly one finding of its own, must not pass, and must not close the
  // earlier finding. The build script closes it when it works, but doesn't pass, because the
  // missing Dockerfile is still reported.
  expect(outcomes).toEqual(
    deeds.map(deed =>
      deed === 'works'
        ? { deed, passed: !lacks.length, findings: 0, closes: 1 }
        : { deed, passed: false, findings: 1, closes: 0 },
    ),
  )
})
