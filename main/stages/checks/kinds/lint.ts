// Lints the product with the project's own linter: ESLint, Biome, or whatever its "lint" script calls.

import { posix } from 'node:path'
import { CHECKS } from '../../../../common/checks'
import { MISSING_RULE } from '../../../../common/finding-rules'
import { stageCalled } from '../../../../common/stage-kinds'
import type { CheckContext, CheckDefinition } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { configOf, singleFinding } from '../outcome'
import type { CheckOutcome } from '../records'
import { localBin } from '../repository/commands'
import { isInFolder } from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { biome } from './biome'
import { eslint } from './eslint'
import { inPackages, type PackageCheck } from './in-packages'
import { goVet, languageOf, ruff } from './languages'
import type { Look } from './look'
import { withOxlint } from './oxlint'
import { COMPILERS, withReports } from './reported'
import { judgeScript, runScript, type ScriptCheck } from './script'

export const lint: CheckDefinition = {
  key: 'lint',
  name: CHECKS.lint.name,
  toolId: 'lint_typecheck',
  tool: repo =>
    languageOf(repo, { python: 'Ruff', go: 'go vet' }) ??
    (!repo.eslintConfig && repo.biomeConfig ? 'Biome' : 'ESLint'),
  run: context =>
    inPackages(context, {
      hasTools: async repo => (await linterOf(repo)) !== null,
      look: async own => (await linterOf(own.repo))!(own),
      noneHasTools: noLinter,
      languages: [ruff, goVet],
      emptyLabel: 'Not linted',
    }),
}

async function linterOf(repo: RepoFacts): Promise<PackageCheck['look'] | null> {
  const ownEslint = repo.eslintConfig && (await localBin(repo, 'eslint'))
  if (ownEslint) {
    return async context => {
      const { outcome, covers } = await eslint(context, ownEslint)
      const ownOxlint = await localBin(repo, 'oxlint')
      return { covers, outcome: ownOxlint ? await withOxlint(context, ownOxlint, outcome) : outcome }
    }
  }
  const ownBiome = repo.biomeConfig && (await localBin(repo, 'biome'))
  if (ownBiome) {
    return async context => ({
      outcome: await biome(context, ownBiome),
      covers: ({ dir }) => isInFolder(dir, repo),
    })
  }
  return repo.node?.scripts.lint ? byScript : null
}

/** What linters say themselves where all is well, also those that don't run in Node.js. */
const LINTED =
  /^(?:\S+ )?(?:Checked [1-9]\d* files?|Found 0 warnings|All checks passed!|0 issues\.|✔ No ESLint|All files pass linting)/m

async function byScript(context: CheckContext): Promise<Look> {
  const { repo } = context
  const script = repo.node!.scripts.lint!
  const check = lintScript(repo.node!.pm)
  const ran = await withReports(context, env => runScript(context, 'lint', check.tool, env))
  const linters = ran.reported.checkers.filter(({ checker }) => !COMPILERS.includes(checker))
  // "eslint . || true" ends well whatever it finds.
  const code = ran.result.code || (linters.find(({ code }) => code !== 0)?.code ?? ran.result.code)
  const outcome = await judgeScript(context, 'lint', check, { ...ran, result: { ...ran.result, code } })
  const pathIn = await pathMapperFor(repo.root)
  const places = linters.map(({ cwd }) => posix.join(repo.dir, pathIn(cwd) ?? ''))
  if (outcome.status !== 'passed' || linters.length || LINTED.test(ran.output)) {
    return { outcome, covers: part => places.some(place => isInFolder(place, part)) }
  }
  const found = finding({
    severity: 'low',
    title: 'Nothing shows that a linter ran',
    rule: `${MISSING_RULE}.linter`,
    fixHint: `The lint script (“${script}”) ended well, but no linter that Plovin knows has run. Fix has it lint the code. If it does, dismiss this: that counts for later runs, too.`,
  })
  return { isEmpty: true, outcome: { ...outcome, ...singleFinding(found) } }
}

const lintScript = (manager: string): ScriptCheck => ({
  tool: `${manager} run lint`,
  passed: 'The lint script passed',
  failed: 'The lint script failed',
  warned: 'The lint script has warnings',
  hint: 'The log has the linter’s output.',
  listsProblems: true,
})

function noLinter(context: CheckContext): CheckOutcome {
  const { otherCodeFile: elsewhere, node, python } = context.repo
  const testing = stageCalled(context.project.stages, 'testing')
  const isPython = !node && python !== null
  const title =
    elsewhere && !isPython ? 'Nothing at the root of the repository lints its code' : 'No linter is set up'
  const fixHint = isPython
    ? `Add Ruff with its settings in pyproject.toml, so that ${testing} can lint the code. Fix sets it up, or dismiss to go on without lint.`
    : elsewhere
      ? `Fix adds a "lint" script to package.json that lints all of it (see ${elsewhere}), or dismiss to go on without lint.`
      : `Add ESLint with a config (eslint.config.js) so ${testing} can lint the code. Fix sets it up, or dismiss to go on without lint.`
  return {
    ...singleFinding(
      finding({
        severity: 'low',
        title,
        rule: `${MISSING_RULE}.linter${isPython ? '.python' : ''}`,
        fixHint,
      }),
    ),
    tool: isPython ? 'Ruff' : 'ESLint',
    config: configOf(context, 'ESLint', {
      settings: [{ label: 'Looked for', value: 'eslint.config.*, .eslintrc*, biome.json, a "lint" script' }],
    }),
  }
}
