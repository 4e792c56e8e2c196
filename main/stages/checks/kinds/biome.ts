// Biome's verdict as a whole: its own last lines say how many files it has looked at, and what it has found.

import { MISSING_RULE } from '../../../../common/finding-rules'
import { redact } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { tail } from '../findings/words'
import { configOf } from '../outcome'
import type { CheckOutcome, Verdict } from '../records'
import { commandLine, versionOf } from '../repository/commands'
import { writeReportsFile } from '../repository/reports'
import { isConfigFile } from '../repository/sources'
import { endedByItself, outputOf } from './script'

/** What git ignores was made here, and is no part of the product. */
const LINT = ['lint', '--vcs-enabled=true', '--vcs-client-kind=git', '--vcs-use-ignore-file=true', '.']
const EXCERPT_LINES = 16

export async function biome(context: CheckContext, program: string): Promise<CheckOutcome> {
  const { repo, timeoutMs, exec } = context
  const version = await versionOf(context, program)
  await keepFromReports(context, version)
  const result = await exec(program, LINT, { timeoutMs })
  const output = outputOf(result)
  const count = (pattern: RegExp) => Number(pattern.exec(output)?.[1] ?? 0)
  const verdict = (
    status: Verdict,
    summary: string,
    looked: boolean,
    found?: Partial<Found>,
  ): CheckOutcome => ({
    hasLooked: looked,
    status,
    summary,
    tool: 'Biome',
    findings: found ? [finding({ severity: 'medium', title: summary, rule: 'biome', ...found })] : [],
    config: configOf(context, version ? `Biome ${version}` : 'Biome', {
      version,
      command: commandLine(program, LINT),
      files: repo.biomeConfig ? [repo.biomeConfig] : [],
    }),
  })

  const snippet = tail(redact(output), EXCERPT_LINES)
  const files = /^Checked (\d+) files?\b/m.exec(output)
  if (!files || !endedByItself(result)) {
    return verdict('failed', 'Biome couldn’t run', false, {
      severity: 'high',
      snippet,
      fixHint: 'Check the Biome config; the log has Biome’s own message.',
    })
  }
  if (!(await hasSeenCode(context, program, Number(files[1])))) {
    return verdict('needs_review', 'Biome looks at no file of the product', false, {
      rule: `${MISSING_RULE}.linter`,
      fixHint: 'Its config ignores all files, or includes none of them.',
    })
  }
  const warnings = count(/^Found (\d+) warnings?\b/m)
  if (result.code === 0 && !warnings) return verdict('passed', 'Biome found no problems', true)
  return verdict(result.code === 0 ? 'needs_review' : 'failed', 'Biome reported problems', true, {
    severity: result.code === 0 ? 'low' : 'medium',
    snippet,
    fixHint: 'Run `biome lint --write` or fix them by hand; the log has the full list.',
  })
}

/** Biome would lint the other checks' reports, and complain of their size. Since version 2, a folder can say no. */
const keepFromReports = async (context: CheckContext, version: string | null) =>
  Number.parseInt(version ?? '', 10) >= 2 &&
  (await writeReportsFile(
    context.reports,
    'biome.json',
    '{ "root": false, "linter": { "enabled": false } }\n',
  ))

/** Biome counts configuration files, too: its own, and those of others. */
const CONFIG_FILES = 10

async function hasSeenCode(context: CheckContext, program: string, checked: number): Promise<boolean> {
  if (checked > CONFIG_FILES) return true
  const { timeoutMs, exec } = context
  const listed = outputOf(await exec(program, [...LINT, '--verbose'], { echo: false, timeoutMs }))
  const files = /Files processed:\s*\n((?:\s*- .+\n)+)/.exec(listed)?.[1]?.match(/(?<=- ).+/g)
  return files ? !files.every(isConfigFile) : checked > 1
}
