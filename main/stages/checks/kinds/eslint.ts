// One finding for each message of ESLint's own report. A report that this very run hasn't written doesn't count.

import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { firstLine } from '../../../core/process'
import { plural } from '../../common/text'
import { type Found, finding } from '../findings/finding'
import { MISSING_RULE } from '../findings/rules'
import { pathsIn } from '../findings/source'
import { tail } from '../findings/words'
import { configOf, emptyOutput, report } from '../outcome'
import type { CheckContext, CheckOutcome } from '../records'
import { commandLine, versionOf } from '../repository/commands'

const REPORT = 'eslint.json'
const RULES_PAGE = 'https://eslint.org/docs/latest/rules/'

interface Message {
  ruleId: string | null
  severity: 1 | 2
  fatal?: boolean
  message: string
  line?: number
}

interface FileResult {
  filePath: string
  messages: Message[]
  errorCount: number
  warningCount: number
}

export async function eslint(context: CheckContext, program: string): Promise<CheckOutcome> {
  const { repo, reports, timeoutMs } = context
  const file = join(reports, REPORT)
  await rm(file, { force: true })
  const version = await versionOf(context, program)
  const args = ['.', '--format', 'json', '--output-file', file, '--no-error-on-unmatched-pattern']
  const config = configOf(context, version ? `ESLint ${version}` : 'ESLint', {
    version,
    command: commandLine(program, args),
    files: repo.eslintConfig ? [repo.eslintConfig] : [],
  })
  const { stdout, stderr } = await context.exec(program, args, { timeoutMs })
  const results = await readReport(file)
  if (!results) return couldntRun(config, `${stderr}\n${stdout}`)

  const pathIn = await pathsIn(repo.root)
  const findings = results.flatMap(({ filePath, messages }) =>
    messages.map(message => findingOf(message, pathIn(filePath))),
  )
  const sum = (count: 'errorCount' | 'warningCount') =>
    results.reduce((total, result) => total + result[count], 0)
  const [errors, warnings] = [sum('errorCount'), sum('warningCount')]
  const output = {
    ...emptyOutput(),
    stats: [
      { label: 'Files linted', value: String(results.length), tone: null },
      { label: 'Errors', value: String(errors), tone: errors ? ('danger' as const) : null },
      { label: 'Warnings', value: String(warnings), tone: warnings ? ('warning' as const) : null },
    ],
    files: [{ label: 'ESLint report (JSON)', path: report(REPORT) }],
  }
  const common = { looked: true, tool: 'ESLint', what: 'ESLint problems', output, config }
  const seen = results.filter(({ filePath }) => !isConfig(filePath, repo.eslintConfig))
  if (!seen.length) return { ...common, ...nothingLinted() }
  const troubled = results.filter(({ messages }) => messages.length).length
  const counts = [errors && plural(errors, 'error'), warnings && plural(warnings, 'warning')].filter(Boolean)
  return {
    ...common,
    status: errors ? 'failed' : findings.length ? 'needs_review' : 'passed',
    summary: findings.length
      ? `${counts.join(', ')} in ${plural(troubled, 'file')}`
      : `No problems in ${plural(results.length, 'file')}`,
    sub: findings.length ? plural(findings.length, 'finding') : null,
    findings,
  }
}

const isConfig = (path: string, name: string | null) => name !== null && path.split(/[/\\]/).at(-1) === name

/** Everything is ignored, or in a language that the configuration doesn't know. */
const nothingLinted = (): Pick<CheckOutcome, 'status' | 'summary' | 'sub' | 'findings'> => ({
  status: 'needs_review',
  summary: 'ESLint looked at no file of the product',
  sub: '1 finding',
  findings: [
    finding({
      severity: 'medium',
      title: 'ESLint looks at no file of the product',
      rule: `${MISSING_RULE}.linter`,
      fixHint:
        'Its config ignores all files, or doesn’t know their language (TypeScript needs its own parser and a “files” entry).',
    }),
  ],
})

const couldntRun = (config: CheckOutcome['config'], output: string): CheckOutcome => ({
  looked: false,
  status: 'failed',
  summary: 'ESLint couldn’t run',
  findings: [
    finding({
      severity: 'high',
      title: 'ESLint couldn’t run',
      rule: 'eslint',
      snippet: tail(output),
      fixHint: 'Check the ESLint config; the log has ESLint’s own message.',
    }),
  ],
  output: emptyOutput(),
  config,
})

async function readReport(file: string): Promise<FileResult[] | null> {
  try {
    const results = JSON.parse(await readFile(file, 'utf8'))
    return Array.isArray(results) ? results : null
  } catch {
    return null
  }
}

function findingOf({ ruleId, severity, fatal, message, line }: Message, file: string | null): Found {
  const rule = ruleId ?? (fatal ? 'eslint.parse' : 'eslint')
  const hint =
    ruleId &&
    (ruleId.includes('/') ? `ESLint rule ${ruleId}.` : `ESLint rule ${ruleId}: ${RULES_PAGE}${ruleId}`)
  return finding({
    severity: fatal ? 'high' : severity === 2 ? 'medium' : 'low',
    title: firstLine(message),
    file,
    line,
    rule,
    fixHint: fatal ? 'ESLint couldn’t parse this file.' : hint,
  })
}
