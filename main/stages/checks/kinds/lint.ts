// Lints the product with the project's own linter: ESLint, Biome, or whatever its "lint" script calls.

import { CHECK_NAME } from '../../build'
import { finding } from '../findings/finding'
import { MISSING_RULE } from '../findings/rules'
import { configOf, emptyOutput } from '../outcome'
import type { CheckContext, CheckDefinition, CheckOutcome } from '../records'
import { localBin } from '../repository/commands'
import { biome } from './biome'
import { eslint } from './eslint'
import { withOxlint } from './oxlint'
import { type ScriptCheck, scriptOutcome } from './script'

export const lint: CheckDefinition = {
  key: 'lint',
  name: CHECK_NAME.lint,
  toolId: 'lint_typecheck',
  tool: ({ eslintConfig, biomeConfig }) => (!eslintConfig && biomeConfig ? 'Biome' : 'ESLint'),
  async run(context) {
    const { repo } = context
    const ownEslint = repo.eslintConfig && (await localBin(repo, 'eslint'))
    if (ownEslint) {
      const outcome = await eslint(context, ownEslint)
      const ownOxlint = await localBin(repo, 'oxlint')
      return ownOxlint ? withOxlint(context, ownOxlint, outcome) : outcome
    }
    const ownBiome = repo.biomeConfig && (await localBin(repo, 'biome'))
    if (ownBiome) return biome(context, ownBiome)
    if (repo.node?.scripts.lint) return scriptOutcome(context, 'lint', lintScript(repo.node.pm))
    return noLinter(context)
  },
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
  const { elsewhere } = context.repo
  const title = elsewhere ? 'Nothing at the root of the repository lints its code' : 'No linter is set up'
  const fixHint = elsewhere
    ? `Fix adds a "lint" script to package.json that lints all of it (see ${elsewhere}), or dismiss to go on without lint.`
    : 'Add ESLint with a config (eslint.config.js) so stage 07 can lint the code. Fix sets it up, or dismiss to go on without lint.'
  return {
    ...{ looked: false, status: 'needs_review', summary: title, sub: '1 finding', tool: 'ESLint' },
    findings: [finding({ severity: 'low', title, rule: `${MISSING_RULE}.linter`, fixHint })],
    output: emptyOutput(),
    config: configOf(context, 'ESLint', {
      settings: [{ label: 'Looked for', value: 'eslint.config.*, .eslintrc*, biome.json, a "lint" script' }],
    }),
  }
}
