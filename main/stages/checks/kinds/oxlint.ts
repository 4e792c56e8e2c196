// Runs Oxlint after ESLint, where a product has both. Projects often switch off in ESLint what Oxlint finds, so ESLint alone would miss it.

import { plural } from '../../../../common/amounts'
import { objectIn } from '../../../../common/json'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { worstOf } from '../outcome'
import type { CheckOutcome, Verdict } from '../records'
import { commandLine } from '../repository/commands'
import { failedRun, outputOf } from './script'

const LINT = ['.', '--format', 'json', '--ignore-pattern', '.vask']

/**
 * Only the fields that are read here. They come from Oxlint's JSON and aren't checked one by one,
 * so optional ones may be missing.
 */
interface Diagnostic {
  message: string
  /** "eslint(no-debugger)" */
  code?: string
  severity: 'error' | 'warning'
  help?: string
  filename?: string
  labels?: { span?: { line?: number } }[]
}

/** Adds what Oxlint finds to the outcome of ESLint. */
export async function withOxlint(
  context: CheckContext,
  program: string,
  eslint: CheckOutcome,
): Promise<CheckOutcome> {
  // ESLint is done by now, and its outcome is the base to which Oxlint's is added.
  const { exec, log, timeoutMs } = context
  const command = commandLine(program, LINT)
  log(`$ ${command}`, 'cmd')
  // Its output isn't shown, since it is JSON.
  const result = await exec(program, LINT, { echo: false, timeoutMs })
  // Whether Oxlint has run is judged by this list and not by its exit code. An empty list is a
  // clean run, and a missing one means that it couldn't run.
  const listed = objectIn(result.stdout)?.diagnostics
  const diagnostics: Diagnostic[] | null = Array.isArray(listed) ? listed : null

  // A failed run becomes a finding, too, so the count in the summary below only applies when there
  // is a list.
  const findings = diagnostics
    ? await findingsOf(context, diagnostics)
    : [failedRun('Oxlint couldn’t run', 'oxlint', outputOf(result), 'The log has its command.')]
  const ownSummary = diagnostics ? `Oxlint: ${plural(findings.length, 'problem')}` : 'Oxlint couldn’t run'
  // Both must have looked, and the worse status wins. With ESLint at "needs_review" and an error
  // from Oxlint, the result is "failed". Without findings from Oxlint the summary stays ESLint's
  // own.
  return {
    ...eslint,
    hasLooked: eslint.hasLooked && diagnostics !== null,
    status: worstOf([eslint.status, verdictOf(diagnostics)]),
    summary: findings.length ? `${eslint.summary} · ${ownSummary}` : eslint.summary,
    findings: [...eslint.findings, ...findings],
    config: { ...eslint.config, command: `${eslint.config.command} && ${command}` },
  }
}

/** Null: Oxlint couldn't run. */
function verdictOf(diagnostics: readonly Diagnostic[] | null): Verdict {
  if (!diagnostics) return 'failed'
  if (!diagnostics.length) return 'passed'
  // One error is enough to fail. Warnings alone ask for a review.
  return diagnostics.some(({ severity }) => severity === 'error') ? 'failed' : 'needs_review'
}

async function findingsOf({ repo }: CheckContext, diagnostics: readonly Diagnostic[]): Promise<Found[]> {
  const pathIn = await pathMapperFor(repo.root)
  // The rule is what stands in the brackets at the end of the code: "eslint(no-var)" gives
  // "no-var", and a code without brackets gives "oxlint". The line is that of the first label, if
  // there is one.
  return diagnostics.map(({ message, code, severity, help, filename, labels }) =>
    finding({
      severity: severity === 'error' ? 'medium' : 'low',
      title: message,
      file: pathIn(filename),
      line: labels?.[0]?.span?.line,
      rule: /\((.+)\)$/.exec(code ?? '')?.[1] ?? 'oxlint',
      fixHint: help,
    }),
  )
}
