// Lints a product with Biome. The last lines of its output say how many files it has looked at, and whether it has found problems: all of
// those are one finding.

import { MISSING_RULE } from '../../../../common/finding-rules'
import { redact } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { tail } from '../findings/words'
import { configOf } from '../outcome'
import type { CheckOutcome } from '../records'
import { commandLine, versionOf } from '../repository/commands'
import { writeReportsFile } from '../repository/reports'
import { isConfigFile } from '../repository/sources'
import { endedByItself, outputOf } from './script'

/** Biome passes over files that git ignores, since they are no part of the product. */
const LINT = ['lint', '--vcs-enabled=true', '--vcs-client-kind=git', '--vcs-use-ignore-file=true', '.']
const EXCERPT_LINES = 16

export async function biome(context: CheckContext, program: string): Promise<CheckOutcome> {
  const { repo, timeoutMs, exec } = context
  const version = await versionOf(context, program)
  await keepFromReports(context, version)
  const result = await exec(program, LINT, { timeoutMs })
  const output = outputOf(result)
  const outcome = (
    parts: Pick<CheckOutcome, 'status' | 'summary' | 'hasLooked'>,
    problem?: Partial<Found>,
  ): CheckOutcome => ({
    ...parts,
    tool: 'Biome',
    findings: problem
      ? [finding({ severity: 'medium', title: parts.summary, rule: 'biome', ...problem })]
      : [],
    config: configOf(context, version ? `Biome ${version}` : 'Biome', {
      version,
      command: commandLine(program, LINT),
      files: repo.biomeConfig ? [repo.biomeConfig] : [],
    }),
  })

  const snippet = tail(redact(output), EXCERPT_LINES)
  const checkedFiles = /^Checked (\d+) files?\b/m.exec(output)
  if (!checkedFiles || !endedByItself(result)) {
    return outcome(
      { status: 'failed', summary: 'Biome couldn’t run', hasLooked: false },
      {
        severity: 'high',
        snippet,
        fixHint: 'Check the Biome config; the log has Biome’s own message.',
      },
    )
  }
  if (!(await hasSeenCode(context, program, Number(checkedFiles[1])))) {
    return outcome(
      { status: 'needs_review', summary: 'Biome looks at no file of the product', hasLooked: false },
      {
        rule: `${MISSING_RULE}.linter`,
        fixHint: 'Its config ignores all files, or includes none of them.',
      },
    )
  }

  const hasWarnings = Number(/^Found (\d+) warnings?\b/m.exec(output)?.[1] ?? 0) > 0
  const hasErrors = result.code !== 0
  if (!hasErrors && !hasWarnings) {
    return outcome({ status: 'passed', summary: 'Biome found no problems', hasLooked: true })
  }
  return outcome(
    {
      status: hasErrors ? 'failed' : 'needs_review',
      summary: 'Biome reported problems',
      hasLooked: true,
    },
    {
      severity: hasErrors ? 'medium' : 'low',
      snippet,
      fixHint: 'Run `biome lint --write` or fix them by hand; the log has the full list.',
    },
  )
}

/**
 * Keeps Biome from linting the other checks' reports, whose size it would complain about. A folder can say so by a configuration of its
 * own since version 2.
 */
async function keepFromReports(context: CheckContext, version: string | null): Promise<void> {
  const canNestSettings = Number.parseInt(version ?? '', 10) >= 2
  if (!canNestSettings) return
  const settings = '{ "root": false, "linter": { "enabled": false } }\n'
  await writeReportsFile(context.reports, 'biome.json', settings)
}

/** A product has hardly more configuration files than this. Biome counts them among those that it has checked. */
const MOST_CONFIG_FILES = 10

/** Whether Biome has looked at more than configuration. `checkedCount` is the number of files that it names. */
async function hasSeenCode(context: CheckContext, program: string, checkedCount: number): Promise<boolean> {
  if (checkedCount > MOST_CONFIG_FILES) return true
  const { timeoutMs, exec } = context
  const verbose = outputOf(await exec(program, [...LINT, '--verbose'], { echo: false, timeoutMs }))
  const files = /Files processed:\s*\n((?:\s*- .+\n)+)/.exec(verbose)?.[1]?.match(/(?<=- ).+/g)
  return files ? !files.every(isConfigFile) : checkedCount > 1
}
