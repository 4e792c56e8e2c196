// One finding for each message of ESLint's own report. A report that this very run hasn't written doesn't count.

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

export async function eslint(context: CheckContext, program: string): Promise<Look> {
  const { repo, reports, timeoutMs, env } = context
  const file = join(reports, REPORT)
  await rm(file, { recursive: true, force: true })
  const args = [
    '.',
    '--format',
    'json',
    '--output-file',
    file,
    '--no-error-on-unmatched-pattern',
    // What other checks have left there is no part of the product.
    '--ignore-pattern',
    '.vask/',
    ...languages(repo),
  ]
  const [version, result] = await Promise.all([
    versionOf(context, program),
    // ESLint says then which rules have run, however many configurations there are.
    context.exec(program, args, { timeoutMs, env: { ...env, TIMING: '1' } }),
  ])
  const config = configOf(context, version ? `ESLint ${version}` : 'ESLint', {
    version,
    command: commandLine(program, args),
    files: repo.eslintConfig ? [repo.eslintConfig] : [],
  })
  const all = await readReport(file)
  const isMade = await matchGenerated(context)
  if (!all) return { outcome: couldntRun(config, outputOf(result)) }

  const pathIn = await pathMapperFor(repo.root)
  const files = all
    .map(each => ({ ...each, path: pathIn(each.filePath) ?? '' }))
    .filter(({ path }) => !isMade(path))
  const findings = findingsOf(files)
  const paths = files.map(({ path }) => path)
  const unseen =
    (await notLinted(context, paths)) ??
    (findings.length || RULES_RAN.test(result.stdout) ? null : await withoutRules(context, program, paths))
  const sum = (count: 'errorCount' | 'warningCount') => files.reduce((total, each) => total + each[count], 0)
  const errors = sum('errorCount')
  const warnings = sum('warningCount')
  const counts = [errors && plural(errors, 'error'), warnings && plural(warnings, 'warning')].filter(Boolean)
  const troubled = files.filter(({ messages }) => messages.length).length
  const found = unseen ? [...findings, unseen] : findings
  showIn(context, found)
  const outcome: CheckOutcome = {
    hasLooked: !unseen,
    status: errors ? 'failed' : found.length ? 'needs_review' : 'passed',
    summary: counts.length
      ? `${counts.join(', ')} in ${plural(troubled, 'file')}`
      : (unseen?.title ?? `No problems in ${plural(files.length, 'file')}`),
    tool: 'ESLint',
    findings: found,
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
  return {
    outcome,
    covers: ({ dir }) => files.some(({ path }) => path.startsWith(`${posix.relative(repo.dir, dir)}/`)),
  }
}

const MOST_SHOWN = 500

/** ESLint's report is no text for people, and it prints nothing else. */
function showIn({ log }: CheckContext, found: readonly Found[]): void {
  for (const { file, line, title, rule, severity } of found.slice(0, MOST_SHOWN)) {
    log(
      `${file ?? ''}${line ? `:${line}` : ''} ${title} (${rule})`.trim(),
      severity === 'low' ? 'warn' : 'error',
    )
  }
  if (found.length > MOST_SHOWN) log(`… and ${found.length - MOST_SHOWN} more`)
}

/** A configuration of the old form only speaks for .js files, unless it is told of others. */
const languages = ({ eslintConfig, tsconfigs }: RepoFacts): string[] =>
  /^(?:\.eslintrc|package\.json)/.test(eslintConfig ?? '')
    ? ['--ext', `.js,.jsx${tsconfigs.length ? ',.ts,.tsx' : ''}`]
    : []

async function readReport(file: string): Promise<FileResult[] | null> {
  const results = jsonIn(await readFile(file, 'utf8').catch(() => ''))
  return Array.isArray(results) ? results : null
}

/** Everything is ignored, or in a language that the configuration doesn't know. */
async function notLinted(context: CheckContext, paths: readonly string[]): Promise<Found | null> {
  const seen = paths.filter(path => !isConfigFile(path))
  const missing = !seen.length
    ? 'file of the product'
    : !seen.some(isTypeScript) && (await typeScriptFiles(context)).length
      ? 'TypeScript file'
      : null
  return (
    missing &&
    finding({
      severity: 'medium',
      title: `ESLint looks at no ${missing}`,
      rule: `${MISSING_RULE}.linter`,
      fixHint:
        'Its config ignores all files, or doesn’t know their language (TypeScript needs its own parser and a “files” entry).',
    })
  )
}

const RULES_RAN = /^Rule +\| Time/m

/** With none, it finds no problem in any code. Where Oxlint stands beside it, that one may have them all. */
async function withoutRules(
  { exec, repo }: CheckContext,
  program: string,
  paths: readonly string[],
): Promise<Found | null> {
  const own = paths.filter(path => !isConfigFile(path))
  // Each language may have its own.
  const some = [own.find(isTypeScript), own.find(path => !isTypeScript(path))].filter(
    path => path !== undefined,
  )
  if (await localBin(repo, 'oxlint')) return null
  const configs = await Promise.all(
    some.map(path => exec(program, ['--print-config', path], { echo: false, timeoutMs: SETTINGS_MS })),
  )
  if (configs.some(({ stdout }) => hasRules(stdout))) return null
  return finding({
    severity: 'medium',
    title: 'ESLint has no rules',
    rule: `${MISSING_RULE}.linter`,
    fixHint:
      'Its config switches none on, so it finds nothing in any code. Begin with its recommended rules.',
  })
}

const SETTINGS_MS = 30_000

/** What can't be read may have some. */
function hasRules(config: string): boolean {
  const read = objectIn(config)
  const rules = Object.values(fieldsOf(read?.rules))
  return !read || rules.some(rule => ![0, 'off'].includes([rule].flat()[0] as number | string))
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

/** A product that was never linted has the same message a hundred thousand times: each is worded once. */
function findingsOf(files: readonly (FileResult & { path: string })[]): Found[] {
  const worded = new Map<string, Found>()
  const wordingOf = (message: Message) => {
    const key = JSON.stringify([message.ruleId, message.severity, message.fatal, message.message])
    const known = worded.get(key) ?? findingOf(message)
    worded.set(key, known)
    return known
  }
  return files.flatMap(({ path, messages }) =>
    messages.map(message => ({ ...wordingOf(message), file: path || null, line: message.line || null })),
  )
}

function findingOf({ ruleId, severity, fatal, message }: Message): Found {
  const rule = ruleId ?? (fatal ? 'eslint.parse' : 'eslint')
  const hint =
    ruleId &&
    (ruleId.includes('/') ? `ESLint rule ${ruleId}.` : `ESLint rule ${ruleId}: ${RULES_PAGE}${ruleId}`)
  return finding({
    severity: fatal ? 'high' : severity === 2 ? 'medium' : 'low',
    title: firstLine(message),
    rule,
    fixHint: fatal ? 'ESLint couldn’t parse this file.' : hint,
  })
}
