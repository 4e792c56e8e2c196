// Lints a product with ESLint, and makes a finding of each message in its report.

import { readFile, rm } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { plural } from '../../../../common/amounts'
import { MISSING_RULE } from '../../../../common/finding-rules'
import { fieldsOf, jsonIn, objectIn } from '../../../../common/json'
import { firstLine, redact } from '../../../core/process'
import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { finding } from '../findings/finding'
import { pathMapperFor } from '../findings/source'
import { tail } from '../findings/words'
import { configOf, report, singleFinding } from '../outcome'
import type { CheckConfig, CheckOutcome } from '../records'
import { commandLine, localBin, versionOf } from '../repository/commands'
import type { RepoFacts } from '../repository/records'
import { isConfigFile, isTypeScript, matchGenerated, typeScriptFiles } from '../repository/sources'
import type { Look } from './look'
import { outputOf } from './script'

const REPORT = 'eslint.json'
const RULES_PAGE = 'https://eslint.org/docs/latest/rules/'

interface Message {
  /** Null: the message comes from no rule, as when a file can't be parsed. */
  ruleId: string | null
  /** 1 is a warning, 2 an error. */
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

export async function eslint(context: CheckContext, program: string): Promise<Look> {
  const { repo, reports, timeoutMs, env } = context
  const reportFile = join(reports, REPORT)
  // An old report must not be taken for this run's, should ESLint write none.
  await rm(reportFile, { recursive: true, force: true })
  const args = [
    '.',
    '--format',
    'json',
    '--output-file',
    reportFile,
    '--no-error-on-unmatched-pattern',
    // The folder of the checks' own reports.
    '--ignore-pattern',
    '.vask/',
    ...extensionArgs(repo),
  ]
  const [version, result] = await Promise.all([
    versionOf(context, program),
    // With TIMING, ESLint prints which rules have run: that shows whether there are any.
    context.exec(program, args, { timeoutMs, env: { ...env, TIMING: '1' } }),
  ])
  const config = configOf(context, version ? `ESLint ${version}` : 'ESLint', {
    version,
    command: commandLine(program, args),
    files: repo.eslintConfig ? [repo.eslintConfig] : [],
  })
  const results = await readReport(reportFile)
  const isGenerated = await matchGenerated(context)
  if (!results) return { outcome: couldntRun(config, outputOf(result)) }

  const pathIn = await pathMapperFor(repo.root)
  const files = results
    .map(fileResult => ({ ...fileResult, path: pathIn(fileResult.filePath) ?? '' }))
    .filter(({ path }) => !isGenerated(path))
  const messages = findingsOf(files)
  const hasRules = messages.length > 0 || RULES_RAN.test(result.stdout)
  const paths = files.map(({ path }) => path)
  const gap =
    (await missedFiles(context, paths)) ?? (hasRules ? null : await missingRules(context, program, paths))
  const findings = gap ? [...messages, gap] : messages
  showInTerminal(context, findings)
  return {
    outcome: outcomeOf(files, findings, gap, config),
    covers: ({ dir }) => files.some(({ path }) => path.startsWith(`${posix.relative(repo.dir, dir)}/`)),
  }
}

/** `gap` is the finding that says why ESLint hasn't really looked at the product. */
function outcomeOf(
  files: readonly FileResult[],
  findings: Found[],
  gap: Found | null,
  config: CheckConfig,
): CheckOutcome {
  const sumOf = (count: 'errorCount' | 'warningCount') => files.reduce((sum, file) => sum + file[count], 0)
  const errors = sumOf('errorCount')
  const warnings = sumOf('warningCount')
  const counts = [errors && plural(errors, 'error'), warnings && plural(warnings, 'warning')].filter(Boolean)
  const troubledFiles = files.filter(({ messages }) => messages.length).length
  const status = findings.length ? 'needs_review' : 'passed'
  return {
    hasLooked: !gap,
    status: errors ? 'failed' : status,
    summary: counts.length
      ? `${counts.join(', ')} in ${plural(troubledFiles, 'file')}`
      : (gap?.title ?? `No problems in ${plural(files.length, 'file')}`),
    tool: 'ESLint',
    findings,
    noun: 'ESLint problems',
    output: {
      stats: [
        { label: 'Files linted', value: String(files.length), tone: null },
        { label: 'Errors', value: String(errors), tone: errors ? 'danger' : null },
        { label: 'Warnings', value: String(warnings), tone: warnings ? 'warning' : null },
      ],
      files: [{ label: 'ESLint report (JSON)', path: report(REPORT) }],
    },
    config,
  }
}

const MOST_SHOWN = 500

/** The findings are all that the terminal has, since ESLint writes its report into a file and prints nothing else. */
function showInTerminal({ log }: CheckContext, findings: readonly Found[]): void {
  for (const { file, line, title, rule, severity } of findings.slice(0, MOST_SHOWN)) {
    const place = line ? `${file ?? ''}:${line}` : (file ?? '')
    log(`${place} ${title} (${rule})`.trim(), severity === 'low' ? 'warn' : 'error')
  }
  if (findings.length > MOST_SHOWN) log(`… and ${findings.length - MOST_SHOWN} more`)
}

/** With a configuration in the old format, ESLint only lints .js files, unless the command names others. */
const extensionArgs = ({ eslintConfig, tsconfigs }: RepoFacts): string[] =>
  /^(?:\.eslintrc|package\.json)/.test(eslintConfig ?? '')
    ? ['--ext', `.js,.jsx${tsconfigs.length ? ',.ts,.tsx' : ''}`]
    : []

async function readReport(file: string): Promise<FileResult[] | null> {
  const results = jsonIn(await readFile(file, 'utf8').catch(() => ''))
  return Array.isArray(results) ? results : null
}

/** Says what ESLint has passed over, when that is all of the product's code, or all of its TypeScript. Null: neither. */
async function missedFiles(context: CheckContext, paths: readonly string[]): Promise<Found | null> {
  const lintedCode = paths.filter(path => !isConfigFile(path))
  if (!lintedCode.length) return missedFinding('file of the product')
  const hasMissedTypeScript = !lintedCode.some(isTypeScript) && (await typeScriptFiles(context)).length > 0
  return hasMissedTypeScript ? missedFinding('TypeScript file') : null
}

const missedFinding = (missed: string): Found =>
  finding({
    severity: 'medium',
    title: `ESLint looks at no ${missed}`,
    rule: `${MISSING_RULE}.linter`,
    fixHint:
      'Its config ignores all files, or doesn’t know their language (TypeScript needs its own parser and a “files” entry).',
  })

/** The head of the table that TIMING has ESLint print. It is missing when no rule has run. */
const RULES_RAN = /^Rule +\| Time/m

/**
 * Says that ESLint has no rules, so that it would find nothing in any code. Null: it has some, or Oxlint stands beside it and may have them
 * all.
 */
async function missingRules(
  { exec, repo }: CheckContext,
  program: string,
  paths: readonly string[],
): Promise<Found | null> {
  const code = paths.filter(path => !isConfigFile(path))
  // TypeScript and JavaScript may have different rules, so one file of each is asked about.
  const samples = [code.find(isTypeScript), code.find(path => !isTypeScript(path))].filter(
    path => path !== undefined,
  )
  if (await localBin(repo, 'oxlint')) return null
  const configs = await Promise.all(
    samples.map(path => exec(program, ['--print-config', path], { echo: false, timeoutMs: PRINT_CONFIG_MS })),
  )
  if (configs.some(({ stdout }) => hasActiveRules(stdout))) return null
  return finding({
    severity: 'medium',
    title: 'ESLint has no rules',
    rule: `${MISSING_RULE}.linter`,
    fixHint:
      'Its config switches none on, so it finds nothing in any code. Begin with its recommended rules.',
  })
}

const PRINT_CONFIG_MS = 30_000

/** `printed` is the output of --print-config. When that can't be read, there may be rules. */
function hasActiveRules(printed: string): boolean {
  const config = objectIn(printed)
  if (!config) return true
  // "off", 0, or one of these with options: ["off", { … }]
  const severities = Object.values(fieldsOf(config.rules)).map(rule => [rule].flat()[0])
  return severities.some(severity => severity !== 0 && severity !== 'off')
}

function couldntRun(config: CheckConfig, output: string): CheckOutcome {
  const fixHint = 'Check the ESLint config; the log has ESLint’s own message.'
  const snippet = tail(redact(output))
  const title = 'ESLint couldn’t run'
  return {
    ...singleFinding(finding({ severity: 'high', title, rule: 'eslint', snippet, fixHint }), 'failed'),
    config,
  }
}

/** A product that was never linted may have the same message a hundred thousand times. Its text is made only once, since that takes time. */
function findingsOf(files: readonly (FileResult & { path: string })[]): Found[] {
  const findingByMessage = new Map<string, Found>()
  const findingFor = (message: Message) => {
    const key = JSON.stringify([message.ruleId, message.severity, message.fatal, message.message])
    const found = findingByMessage.get(key) ?? findingOf(message)
    findingByMessage.set(key, found)
    return found
  }
  return files.flatMap(({ path, messages }) =>
    messages.map(message => ({ ...findingFor(message), file: path || null, line: message.line || null })),
  )
}

/** The finding for a message, still without the file and the line. */
function findingOf({ ruleId, severity, fatal, message }: Message): Found {
  const title = firstLine(message)
  if (fatal) {
    const fixHint = 'ESLint couldn’t parse this file.'
    return finding({ severity: 'high', title, rule: ruleId ?? 'eslint.parse', fixHint })
  }
  return finding({
    severity: severity === 2 ? 'medium' : 'low',
    title,
    rule: ruleId ?? 'eslint',
    fixHint: ruleId && ruleHint(ruleId),
  })
}

/** Rules of plugins, as "react/jsx-key", have no page on ESLint's own site. */
const ruleHint = (ruleId: string) =>
  ruleId.includes('/') ? `ESLint rule ${ruleId}.` : `ESLint rule ${ruleId}: ${RULES_PAGE}${ruleId}`
