// For the tests of a pass, which does all checks and fixes that are queued: a project whose product is built, and waits to be checked by
// real programs.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { ensureCheckout } from '../../../git'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { type StagesInput, testStages } from '../../for-tests'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { installTools } from '../for-tests'
import { unitTests } from '../kinds/unit-tests'
import { configOf } from '../outcome'
import type { CheckKey, CheckOutcome, Stage07Job } from '../records'
import { rowOf } from '../rows'
import { store } from '../store'
import { drive } from './drive'

const MODULES = join(import.meta.dirname, '../../../../node_modules')
const PRODUCT = {
  '.gitignore': 'node_modules\n',
  '.npmrc': 'package-lock=false\n',
  'package.json': JSON.stringify({
    name: 'shop',
    type: 'module',
    devDependencies: { eslint: `file:${join(MODULES, 'eslint')}` },
  }),
  'eslint.config.js': `export default [{ rules: { 'no-debugger': 'error', 'no-empty': 'warn' } }]\n`,
  'pay.js': 'export const pay = () => 1\n',
  'check.js': '',
}

/** For `builtShop`: only the linter, the types and the UI tests. */
export const QUICK: StagesInput = {
  pipelineFile: {
    content: JSON.stringify({
      apiVersion: 'plovin/v1',
      spec: {
        kind: 'linear',
        stages: STANDARD.map(stage => (stage.kind === 'testing' ? { ...stage, mode: 'quick' } : stage)),
      },
    }),
  },
}

/** The shop's files are on the base branch, and its packages not installed yet. */
export async function builtShop(files: Record<string, string> = {}, input: StagesInput = {}) {
  const t = await testStages({ upTo: 'testing', ...input })
  for (const [path, content] of Object.entries({ ...PRODUCT, ...files })) t.seed.write(path, content)
  t.seed.git('add', '--all')
  t.seed.git('commit', '--quiet', '--message', 'Build the shop')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  return t
}

/** The unit tests are what `check.js` prints: a finding in each line. */
export async function testShop(files?: Record<string, string>, input?: StagesInput) {
  vi.spyOn(unitTests, 'run').mockImplementation(runScript)
  const t = await builtShop(files, input)
  const ensured = await ensureCheckout(t.id, `file://${t.remote.path}`, process.env)
  if (!ensured.ok) throw new Error(ensured.message)
  const install = () => {
    installTools(t.checkout.path, ['eslint'])
    writeFileSync(join(t.checkout.path, 'node_modules/.package-lock.json'), '{}')
  }
  install()

  const recordOf = async () => must(await store.recordOf(t.id))
  const idle = async () => expect(await isIdle(await recordOf(), PATIENCE_MS)).toBe(true)
  const row = async (key: CheckKey) => rowOf(await recordOf(), key)!
  return {
    ...t,
    recordOf,
    install,
    idle,
    /** Asks for it, and waits for the end of the pass. */
    async run(...jobs: Stage07Job[]) {
      const record = await recordOf()
      record.queue.push(...jobs)
      drive(record)
      await idle()
      return record
    },
    row,
    /** "no-debugger: open" */
    async findings(key: CheckKey) {
      const { findings } = await row(key)
      return findings.map(({ rule, title, resolution }) => `${rule ?? title}: ${resolution}`)
    },
  }
}

async function runScript(context: CheckContext): Promise<CheckOutcome> {
  const { stdout, code } = await context.exec(process.execPath, ['check.js'])
  const findings = stdout.split('\n').flatMap(title => (title ? finding({ severity: 'high', title }) : []))
  return {
    hasLooked: code === 0,
    status: findings.length ? 'failed' : 'passed',
    summary: `Exit ${code}`,
    findings,
    config: configOf(context, 'Script'),
  }
}
