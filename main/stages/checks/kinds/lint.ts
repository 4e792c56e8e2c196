// The check "Lint": runs the project's own linter, which is ESLint, Biome, or whatever its "lint" script calls.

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
import { goVet } from './go'
import { inPackages, type PackageCheck } from './in-packages'
import { languageOf } from './language-tools'
import type { Look } from './look'
import { withOxlint } from './oxlint'
import { ruff } from './python'
import { COMPILERS, withReports } from './reported'
import { judgeScript, runScript, type ScriptCheck } from './script'

export const lint: CheckDefinition = {
  key: 'lint',
  name: CHECKS.lint.name,
  toolId: 'lint_typecheck',
  // Judged by the settings alone, without a look at what is installed. ESLint is also the answer
  // when neither it nor Biome has a config. A run may come to another name, such as "npm run
  // lint".
  tool: repo =>
    languageOf(repo, { python: 'Ruff', go: 'go vet' }) ??
    (!repo.eslintConfig && repo.biomeConfig ? 'Biome' : 'ESLint'),
  run: context =>
    inPackages(context, {
      hasTools: async repo => (await linterOf(repo)) !== null,
      // Asks `linterOf` again, for the package at hand. The `!` holds only as long as `look` is
      // called just for packages where `hasTools` was true.
      look: async context => (await linterOf(context.repo))!(context),
      noneHasTools: noLinter,
      languages: [ruff, goVet],
      emptyLabel: 'Not linted',
    }),
}

/** How a package is linted. Null: no linter is set up there. */
async function linterOf(repo: RepoFacts): Promise<PackageCheck['look'] | null> {
  // The order decides: ESLint, then Biome, then the script. A linter needs both its config and its
  // program, so a product with both configs of which only Biome is installed is linted by Biome.
  const eslintProgram = repo.eslintConfig && (await localBin(repo, 'eslint'))
  if (eslintProgram) {
    // Oxlint only ever joins ESLint here. Its program is enough, no config is asked for, and
    // `covers` stays what ESLint's look says.
    return async context => {
      const { outcome, covers } = await eslint(context, eslintProgram)
      const oxlintProgram = await localBin(repo, 'oxlint')
      return { covers, outcome: oxlintProgram ? await withOxlint(context, oxlintProgram, outcome) : outcome }
    }
  }
  const biomeProgram = repo.biomeConfig && (await localBin(repo, 'biome'))
  if (biomeProgram) {
    return async context => ({
      outcome: await biome(context, biomeProgram),
      covers: ({ dir }) => isInFolder(dir, repo),
    })
  }
  // Any script will do at this point, even one that only prints something. Whether a linter has
  // run shows later, in `lintByScript`.
  return repo.node?.scripts.lint ? lintByScript : null
}

/** What linters print when all is well. It also shows that one has run which isn't a program of Node.js. */
const LINTER_SUCCESS =
  /^(?:\S+ )?(?:Checked [1-9]\d* files?|Found 0 warnings|All checks passed!|0 issues\.|✔ No ESLint|All files pass linting)/m

/**
 * Runs the script with an environment through which the checkers it starts are reported, then
 * judges it by its exit code, its output and those reports. The `!` below rely on `linterOf`,
 * which picks this function only for a package with a lint script.
 */
async function lintByScript(context: CheckContext): Promise<Look> {
  const { repo } = context
  const script = repo.node!.scripts.lint!
  const check = lintScript(repo.node!.pm)
  const ran = await withReports(context, env => runScript(context, 'lint', check.tool, env))
  // What is listed in COMPILERS is no linter. A script that starts nothing else must not count as
  // linting.
  const linters = ran.reported.checkers.filter(({ checker }) => !COMPILERS.includes(checker))
  // With "eslint . || true", the script ends well although the linter has found problems. The linter's own exit code counts then.
  const failedLinter = linters.find(linter => linter.code !== 0)
  // If the script ends with 0 and its linter with 2, the code is 2. If the script itself fails,
  // its own code stays. A linter without a code also falls back to the script's.
  const code = ran.result.code || (failedLinter?.code ?? ran.result.code)
  const outcome = await judgeScript(context, 'lint', check, { ...ran, result: { ...ran.result, code } })

  const pathIn = await pathMapperFor(repo.root)
  // The linters report the folder they ran in, which may lie below the package. For one that ran
  // in "web" under a root script this gives "web". A folder that can't be mapped counts as the
  // package's own.
  const lintedFolders = linters.map(({ cwd }) => posix.join(repo.dir, pathIn(cwd) ?? ''))
  // Only a pass needs proof that a linter ran: a reported one, or a line of success in the output.
  // "Checked 0 files" is no such line, since the number must not start with 0.
  if (outcome.status !== 'passed' || linters.length || LINTER_SUCCESS.test(ran.output)) {
    return { outcome, covers: part => lintedFolders.some(folder => isInFolder(folder, part)) }
  }
  const problem = finding({
    severity: 'low',
    title: 'Nothing shows that a linter ran',
    rule: `${MISSING_RULE}.linter`,
    fixHint: `The lint script (“${script}”) ended well, but no linter that Plovin knows has run. Fix has it lint the code. If it does, dismiss this: that counts for later runs, too.`,
  })
  // The finding's fields come last and replace the pass, while the rest of the script's outcome is
  // kept. As the look is empty, it gives way to any package that was really linted.
  return { isEmpty: true, outcome: { ...outcome, ...singleFinding(problem) } }
}

const lintScript = (manager: string): ScriptCheck => ({
  tool: `${manager} run lint`,
  passed: 'The lint script passed',
  failed: 'The lint script failed',
  warned: 'The lint script has warnings',
  hint: 'The log has the linter’s output.',
  problems: true,
})

function noLinter(context: CheckContext): CheckOutcome {
  const { otherCodeFile, node, python } = context.repo
  // A product with both a package.json and Python counts as one of JavaScript here, and gets the
  // advice for ESLint.
  const isPython = !node && python !== null
  return {
    ...singleFinding(
      finding({
        severity: 'low',
        title:
          otherCodeFile && !isPython
            ? 'Nothing at the root of the repository lints its code'
            : 'No linter is set up',
        rule: isPython ? `${MISSING_RULE}.linter.python` : `${MISSING_RULE}.linter`,
        fixHint: linterHint(context, isPython),
      }),
    ),
    tool: isPython ? 'Ruff' : 'ESLint',
    config: configOf(context, 'ESLint', {
      settings: [{ label: 'Looked for', value: 'eslint.config.*, .eslintrc*, biome.json, a "lint" script' }],
    }),
  }
}

function linterHint({ repo, project }: CheckContext, isPython: boolean): string {
  const testing = stageCalled(project.stages, 'testing')
  if (isPython) {
    return `Add Ruff with its settings in pyproject.toml, so that ${testing} can lint the code. Fix sets it up, or dismiss to go on without lint.`
  }
  if (repo.otherCodeFile) {
    return `Fix adds a "lint" script to package.json that lints all of it (see ${repo.otherCodeFile}), or dismiss to go on without lint.`
  }
  return `Add ESLint with a config (eslint.config.js) so ${testing} can lint the code. Fix sets it up, or dismiss to go on without lint.`
}
