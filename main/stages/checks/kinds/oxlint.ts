// Oxlint, where a product has it beside ESLint: its templates let ESLint leave out whatever Oxlint finds.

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

interface Diagnostic {
  message: string
  /** "eslint(no-debugger)" */
  code?: string
  severity: 'error' | 'warning'
  help?: string
  filename?: string
  labels?: { span?: { line?: number } }[]
}

/** The outcome of both. */
export async function withOxlint(
  context: CheckContext,
  program: string,
  eslint: CheckOutcome,
): Promise<CheckOutcome> {
  const { exec, log, timeoutMs } = context
  const command = commandLine(program, LINT)
  log(`$ ${command}`, 'cmd')
  // Oxlint's report is no text for people.
  const result = await exec(program, LINT, { echo: false, timeoutMs })
  const told = objectIn(result.stdout)?.diagnostics
  const diagnostics: Diagnostic[] | null = Array.isArray(told) ? told : null
  const found = diagnostics
    ? await findingsOf(context, diagnostics)
    : [failedRun('Oxlint couldn’t run', 'oxlint', outputOf(result), 'The log has its command.')]
  const findings = [...eslint.findings, ...found]
  const hasErrors = !diagnostics || diagnostics.some(({ severity }) => severity === 'error')
  const own: Verdict = found.length ? (hasErrors ? 'failed' : 'needs_review') : 'passed'
  const said = diagnostics ? `Oxlint: ${plural(found.length, 'problem')}` : 'Oxlint couldn’t run'
  return {
    ...eslint,
    hasLooked: eslint.hasLooked && diagnostics !== null,
    status: worstOf([eslint.status, own]),
    summary: found.length ? `${eslint.summary} · ${said}` : eslint.summary,
    findings,
    config: { ...eslint.config, command: `${eslint.config.command} && ${command}` },
  }
}

async function findingsOf({ repo }: CheckContext, diagnostics: readonly Diagnostic[]): Promise<Found[]> {
  const pathIn = await pathMapperFor(repo.root)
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
