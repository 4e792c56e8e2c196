// For the tests of the checks: a product on disk, with the tools that this project has itself, and what a check is given.

import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import type { CheckContext } from './definition'
import { REPORTS_DIR } from './outcome'
import type { LineLevel, OutputLine } from './records'
import { repoEnv } from './repository/commands'
import { detect } from './repository/detect'
import { execIn } from './run/exec'
import { addLine } from './run/output'

const MODULES = join(import.meta.dirname, '../../../node_modules')

/** Files by their paths; objects are written as JSON. `tools` are packages of this project that it has as well. */
export function testProduct(
  files: Record<string, string | object>,
  { tools = [] }: { tools?: readonly string[] } = {},
): string {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'product été ')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), typeof content === 'string' ? content : JSON.stringify(content, null, 2))
  }
  installTools(root, tools)
  execFileSync('git', ['init', '--quiet', '--initial-branch=main', root])
  return root
}

/** As if the package manager had done it. */
export function installTools(root: string, tools: readonly string[]): void {
  const modules = join(root, 'node_modules')
  if (tools.length) mkdirSync(join(modules, '.bin'), { recursive: true })
  for (const tool of tools) {
    mkdirSync(dirname(join(modules, tool)), { recursive: true })
    symlinkSync(join(MODULES, tool), join(modules, tool), 'dir')
    const bin = COMMANDS[tool]
    if (bin) symlinkSync(join(MODULES, '.bin', bin), join(modules, '.bin', bin))
  }
}

/** Some of them are only where somebody has installed them. */
export const hasTool = (tool: string): boolean => existsSync(join(MODULES, tool))

/** The command that a package brings. */
const COMMANDS: Record<string, string> = {
  eslint: 'eslint',
  vitest: 'vitest',
  typescript: 'tsc',
  '@biomejs/biome': 'biome',
  playwright: 'playwright',
  jest: 'jest',
  mocha: 'mocha',
}

/** A browser is hundreds of megabytes, from outside of the registries. */
export const NO_DOWNLOADS = { PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD: '1' }

/** `lines` is its terminal, `log` adds to it. */
export async function testContext(root: string, more: Partial<CheckContext> = {}) {
  // The search path alone decides which programs there are.
  setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }))
  const repo = await detect(root)
  const reports = join(root, REPORTS_DIR)
  mkdirSync(reports, { recursive: true })
  const lines: OutputLine[] = []
  const log = (text: string, level?: LineLevel) => addLine(lines, text, level)
  const shellEnv = more.shellEnv ?? { PATH: process.env.PATH, HOME: root, ...NO_DOWNLOADS }
  const scene = {
    repo,
    env: repoEnv(repo, shellEnv),
    timeoutMs: 60_000,
    signal: new AbortController().signal,
    ...more,
  }
  let hits = 0
  const context: CheckContext = {
    shellEnv,
    stageTools: [],
    featuresDocs: ['.vask/specs/PRODUCT.md'],
    runId: 'run_1',
    reports,
    display: '~/shop',
    project: { id: 'prj_1', name: 'Shop', stages: [] },
    repository: 'acme/shop',
    commit: null,
    log,
    progress() {},
    testedByCommand: async () => ({ uiTests: [], hasPassed: false }),
    writtenByChecks: async () => [],
    keptByUser: async () => [],
    asMerged: work => work(root),
    exec: execIn({ ...scene, add: log, onLimit: () => void hits++ }),
    ...scene,
  }
  return { context, lines, hitLimit: () => hits > 0 }
}
